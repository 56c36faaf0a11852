import { LineStarts } from '@tarn-forge/common/line-starts'
import { METHOD_PROPERTIES } from '@tarn-forge/metadata-index/data-bindings'
import { type ElementPart, readElement } from '@tarn-forge/metadata-index/element-xml'
import { RECORD_TYPES } from '@tarn-forge/xml-metadata/named-elements'
import { formPartAt } from './form-part'
import { fieldNamedInMarkup } from './markup-definition'
import { propertyAt } from './markup-property'
import { extendedElementIn, isSameName } from './members'
import type { EnumValue, MethodOwner } from './name-resolution'
import type { OpenDocument } from './parsed-documents'
import { namedPart } from './property-references'
import { wordAt } from './words'
import type { WorkspaceIndex } from './workspace'

/** A field of a table or of anything that X++ uses like one, such as a view. */
export interface TableField {
  table: string
  name: string
}

/** Returns the field that a name in markup declares or binds; null if it is none. */
export function fieldInMarkup(
  document: OpenDocument,
  offset: number,
  workspace: WorkspaceIndex,
): TableField | null {
  const text = document.getText()
  const element = readElement(text)
  if (!element) return null
  const table = element.name.replace(/\..*/, '')
  if (RECORD_TYPES.includes(element.type.replace(/Extension$/, ''))) {
    const { line, character } = new LineStarts(text).positionAt(offset)
    const declared = element.parts.find(
      ({ type, name, at }) =>
        type.endsWith('Field') &&
        at.line - 1 === line &&
        at.column - 1 <= character &&
        character < at.column + name.length,
    )
    if (declared) return { table, name: declared.name }
  }
  const named = fieldNamedInMarkup(document, offset, workspace)
  return named && { table: named.owner, name: named.name }
}

/** Returns the part of the element that markup declares or names, such as a control or an index; null for any other name. */
export function partInMarkup(document: OpenDocument, offset: number): ElementPart | null {
  const text = document.getText()
  const { line, character } = new LineStarts(text).positionAt(offset)
  const isHere = ({ name, at }: ElementPart) =>
    at.line - 1 === line && at.column - 1 <= character && character <= at.column - 1 + name.length
  const parts = readElement(text)?.parts ?? []
  const declared = parts.find(isHere)
  if (declared) return declared
  const property = propertyAt(text, offset)
  const named = property && namedPart(property)
  const kind = named?.kind === 'column' ? 'control' : named?.kind.toLowerCase()
  const isNamed = ({ name, type }: ElementPart) =>
    isSameName(name, named!.name) && type.toLowerCase().endsWith(kind!)
  return (named && parts.find(isNamed)) ?? null
}

/** Returns the value of an enum that markup declares; null for any other name. */
export function enumValueInMarkup(document: OpenDocument, offset: number): EnumValue | null {
  const text = document.getText()
  const before = text.slice(Math.max(0, offset - 300), offset)
  const enumName = /<AxEnumValue(?:\s[^>]*)?>\s*<Name>\w*$/.test(before) && readElement(text)?.name
  const value = wordAt(text, offset)
  return enumName && value ? { enumName: enumName.replace(/\..*/, ''), value } : null
}

/**
 * Returns the owner of the method that markup declares, as `ownerAt` does for code, or no owner if it only binds one.
 * Returns null for any other name.
 */
export function methodInMarkup(document: OpenDocument, offset: number): MethodOwner | null {
  const text = document.getText()
  const before = text.slice(Math.max(0, offset - 300), offset)
  if (METHOD_PROPERTIES.has(/<(\w+)>[\w:.]*$/.exec(before)?.[1] ?? ''))
    return { owner: null, declaredIn: null }
  if (!/<Method>\s*<Name>\w*$/.test(before)) return null
  const name = readElement(text)?.name ?? null
  return { owner: extendedElementIn(text) ?? name, declaredIn: name, formPart: formPartAt(text, offset) }
}
