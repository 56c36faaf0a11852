import { LineStarts } from '@tarn-forge/common/line-starts'
import { findElements } from '@tarn-forge/metadata-index'
import {
  type DataBinding,
  METHOD_PROPERTIES,
  readDataBindings,
} from '@tarn-forge/metadata-index/data-bindings'
import { type Element, type ElementPart, readElement } from '@tarn-forge/metadata-index/element-xml'
import type { Location } from 'vscode-languageserver/node'
import { extendedElementIn, isSameName, membersOf, membersOfExtensions, RECORD_TYPES } from './members'
import type { EnumValue } from './name-resolution'
import type { OpenDocument } from './parsed-documents'
import { wordAt } from './words'
import { locationOf, readIndexedFile, type WorkspaceIndex } from './workspace'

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
  const binding = bindingAt(text, offset, workspace)
  for (const table of binding?.tables ?? []) {
    for (const { kind, owner, name } of membersOf(workspace, [], table, binding!.name)) {
      if (kind === 'field') return { table: owner, name }
    }
  }
  return null
}

/** Returns the part of an element that markup declares, such as a control or an index; null for any other name. */
export function partInMarkup(document: OpenDocument, offset: number): ElementPart | null {
  const { line, character } = new LineStarts(document.getText()).positionAt(offset)
  const isHere = ({ name, at }: ElementPart) =>
    at.line - 1 === line && at.column - 1 <= character && character <= at.column - 1 + name.length
  return readElement(document.getText())?.parts.find(isHere) ?? null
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
export function methodInMarkup(
  document: OpenDocument,
  offset: number,
): { owner: string | null; declaredIn: string | null } | null {
  const text = document.getText()
  const before = text.slice(Math.max(0, offset - 300), offset)
  if (METHOD_PROPERTIES.has(/<(\w+)>[\w:]*$/.exec(before)?.[1] ?? ''))
    return { owner: null, declaredIn: null }
  if (!/<Method>\s*<Name>\w*$/.test(before)) return null
  const name = readElement(text)?.name ?? null
  return { owner: extendedElementIn(text) ?? name, declaredIn: name }
}

/**
 * Returns where the field or method is declared that a control, or a field of a view, takes its value from; null
 * elsewhere in markup.
 */
export function findBoundMember(
  document: OpenDocument,
  offset: number,
  workspace: WorkspaceIndex,
): Location[] | null {
  const text = document.getText()
  const binding = bindingAt(text, offset, workspace)
  const element = binding && readElement(text)
  if (!element) return null
  const inForm = methodsOfForm(element, document, workspace, binding)
  const [owner, name = binding.name] = binding.name.includes('::') ? binding.name.split('::') : []
  const types = owner ? [owner] : [...binding.tables, ...(binding.dataSource ? [] : [element.name])]
  for (const locate of [
    ...inForm,
    ...types.flatMap((type) => [...membersOf(workspace, [], type, name)].map((member) => member.locate)),
  ]) {
    const location = locate()
    if (location) return [location]
  }
  return null
}

function bindingAt(text: string, offset: number, workspace: WorkspaceIndex): DataBinding | undefined {
  const readFile = (path: string) => readIndexedFile(workspace, path)
  return readDataBindings(workspace.index, text, readFile).find(
    ({ at, name }) => at <= offset && offset <= at + name.length,
  )
}

/** Yields the methods of the form, or of its data source, to which the control is bound. */
function* methodsOfForm(
  { type, name: elementName }: Element,
  document: OpenDocument,
  workspace: WorkspaceIndex,
  { name, dataSource }: DataBinding,
): Generator<() => Location | null> {
  if (!type.startsWith('AxForm')) return
  const formName = elementName.replace(/\..*/, '')
  const forms = [{ uri: document.uri, text: document.getText() as string | null }]
  for (const form of type === 'AxForm' ? [] : findElements(workspace.index, formName)) {
    if (form.type !== 'AxForm') continue
    const { uri } = locationOf(workspace, form.file_path, { line: 0, character: 0 }, 0)
    forms.unshift({ uri, text: readIndexedFile(workspace, form.file_path) })
  }
  for (const { uri, text } of forms) {
    if (text === null) continue
    const start = dataSource === null ? 0 : startOfMethods(text, dataSource)
    const methods = start === -1 ? '' : text.slice(start, text.indexOf('</Methods>', start))
    for (const found of methods.matchAll(/<Method>\s*<Name>(\w+)<\/Name>/g)) {
      if (!isSameName(found[1]!, name)) continue
      yield () => {
        const lines = new LineStarts(text)
        const at = start + found.index + found[0].lastIndexOf(found[1]!)
        return { uri, range: { start: lines.positionAt(at), end: lines.positionAt(at + name.length) } }
      }
    }
  }
  const extended =
    dataSource === null ? `formStr(${formName})` : `formDataSourceStr(${formName}, ${dataSource})`
  for (const { locate } of membersOfExtensions(workspace, extended, name)) yield locate
}

/** Returns where the code of a form has the methods of the data source, or -1. */
function startOfMethods(text: string, dataSource: string): number {
  for (const { index, 1: name } of text.matchAll(/<DataSource>\s*<Name>(\w+)<\/Name>/g)) {
    if (isSameName(name!, dataSource)) return index
  }
  return -1
}
