import classIcon from '@vscode/codicons/src/icons/symbol-class.svg?raw'
import enumIcon from '@vscode/codicons/src/icons/symbol-enum.svg?raw'
import valueIcon from '@vscode/codicons/src/icons/symbol-enum-member.svg?raw'
import fieldIcon from '@vscode/codicons/src/icons/symbol-field.svg?raw'
import indexIcon from '@vscode/codicons/src/icons/symbol-key.svg?raw'
import methodIcon from '@vscode/codicons/src/icons/symbol-method.svg?raw'
import otherIcon from '@vscode/codicons/src/icons/symbol-misc.svg?raw'
import edtIcon from '@vscode/codicons/src/icons/symbol-ruler.svg?raw'
import groupIcon from '@vscode/codicons/src/icons/symbol-structure.svg?raw'
import tableIcon from '@vscode/codicons/src/icons/table.svg?raw'
import formIcon from '@vscode/codicons/src/icons/window.svg?raw'
import type { Icon } from '../widgets/icon'

/** The first row that matches a type names it. Types without a row are named after their words. */
const LABELS: [type: RegExp, svg: string, word?: string][] = [
  [/^Method$/, methodIcon],
  [/EnumValue$/, valueIcon, 'value'],
  [/FieldGroup/, groupIcon, 'field group'],
  [/^Ax(Table|Query).*Relation/, otherIcon, 'relation'],
  [/^AxTable.*Index/, indexIcon, 'index'],
  [/^Ax(Table|View|DataEntityView|Query).*Field/, fieldIcon, 'field'],
  [/^AxForm.*DataSource/, tableIcon, 'data source'],
  [/^AxForm.*Control/, fieldIcon, 'control'],
  [/^AxTable/, tableIcon],
  [/^AxClass/, classIcon],
  [/^AxForm/, formIcon],
  [/^AxEnum/, enumIcon],
  [/^AxEdt/, edtIcon],
]

/** Describes the type of an element or of a part of one: `AxTableFieldString` is a "field". */
export function typeLabel(type: string): { word: string; icon: Icon } {
  const [, svg = otherIcon, word] = LABELS.find(([pattern]) => pattern.test(type)) ?? []
  return { icon: { svg }, word: word ?? wordsOf(type) }
}

function wordsOf(type: string): string {
  const words = type.replace(/^Ax/, '').replace(/\B([A-Z])/g, ' $1')
  return words.replace('Edt', 'EDT').replace(/[A-Z][a-z]+/g, (word) => word.toLowerCase())
}
