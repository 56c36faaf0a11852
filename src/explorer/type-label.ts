import valueIcon from '@vscode/codicons/src/icons/symbol-enum-member.svg?raw'
import fieldIcon from '@vscode/codicons/src/icons/symbol-field.svg?raw'
import indexIcon from '@vscode/codicons/src/icons/symbol-key.svg?raw'
import methodIcon from '@vscode/codicons/src/icons/symbol-method.svg?raw'
import relationIcon from '@vscode/codicons/src/icons/symbol-misc.svg?raw'
import groupIcon from '@vscode/codicons/src/icons/symbol-structure.svg?raw'
import dataSourceIcon from '@vscode/codicons/src/icons/table.svg?raw'
import type { Icon } from '../widgets/icon'
import { axIcon, iconKindForAxType } from './ax-icons'

/** The parts of elements; the first row that matches a type names it. */
const PARTS: [type: RegExp, svg: string, word: string][] = [
  [/^Method$/, methodIcon, 'method'],
  [/EnumValue$/, valueIcon, 'value'],
  [/FieldGroup/, groupIcon, 'field group'],
  [/^Ax(Table|Query).*Relation/, relationIcon, 'relation'],
  [/^AxTable.*Index/, indexIcon, 'index'],
  [/^Ax(Table|View|DataEntityView|Query).*Field/, fieldIcon, 'field'],
  [/^Ax(Form|Query).*DataSource/, dataSourceIcon, 'data source'],
  [/^AxForm.*Control/, fieldIcon, 'control'],
]

/**
 * Returns how every list shows the type of an element or of a part of one: `AxClass` is a "class", and
 * `AxTableFieldString` is a "field".
 */
export function typeLabel(type: string): { word: string; icon: Icon } {
  const part = PARTS.find(([pattern]) => pattern.test(type))
  if (part) return { icon: { svg: part[1] }, word: part[2] }
  return { icon: axIcon(iconKindForAxType(type)), word: wordsOf(type) }
}

/** Abbreviations such as "KPI" stay as they are. */
function wordsOf(type: string): string {
  const words = type.replace(/^Ax/, '').replace(/\B[A-Z](?=[a-z])/g, ' $&')
  return words.replace('Edt', 'EDT').replace(/[A-Z][a-z]+/g, (word) => word.toLowerCase())
}
