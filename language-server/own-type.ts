import { LineStarts } from '@tarn-forge/common/line-starts'
import { findElements } from '@tarn-forge/metadata-index'
import { type ElementPart, readElement } from '@tarn-forge/metadata-index/element-xml'
import { readMethodHeader } from '@tarn-forge/metadata-index/xpp-header'
import { RECORD_TYPES } from '@tarn-forge/xml-metadata/named-elements'
import { parseXpp, type XppNode, type XppTree } from '@tarn-forge/xpp-parser'
import type { Location } from 'vscode-languageserver/node'
import { extractXppRegions } from './cdata'
import { type CodePosition, type CodeText, locationInDocument } from './code-position'
import {
  type FormPart,
  formPartAt,
  formPartNamed,
  formPartOfType,
  startOfPartMethods,
  typeOfFormPart,
} from './form-part'
import {
  baseTableIn,
  declaredFields,
  enumMember,
  type Member,
  methodMember,
  type OwnType,
  partMember,
} from './members'
import { locationOf, readIndexedFile, type WorkspaceIndex } from './workspace'

/** The types that the open document declares or extends, as seen from one of its methods. */
export interface OwnTypes {
  /** The type of "this"; null outside a class. */
  current: OwnType | null
  /** The type of "element", in a form and in a class that extends a form or a part of it. */
  form: OwnType | null
  /** The data sources, controls and other parts of the form or element. */
  parts: ElementPart[]
  /** The XML that declares the parts. */
  xml: string
  /** Returns the type with the methods that the form declares for a data source or control; null for other types. */
  partType(type: string): OwnType | null
}

/**
 * The type of `this` in the methods of a part. It isn't named after the part, since the fields of several data sources
 * can have equal names.
 */
const THIS_PART = typeOfFormPart('this')

const NO_PARTS = { form: null, parts: [], partType: () => null }

export function ownTypesAt(code: CodePosition, workspace: WorkspaceIndex | null): OwnTypes {
  const own = code.header ? typesOfElement(code) : { ...NO_PARTS, current: classAround(code), xml: '' }
  const extended = own.form || !workspace ? null : extendedForm(code, workspace)
  return extended ? { ...extended, current: own.current } : own
}

/** The types of the forms that classes extend, by the headers of the classes. */
const extendedByHeader = new WeakMap<CodeText, OwnTypes | null>()

/** Returns the types of the form that the class at the position extends, wholly or in a part. */
function extendedForm(code: CodePosition, workspace: WorkspaceIndex): OwnTypes | null {
  const header = code.header ?? code
  let extended = extendedByHeader.get(header)
  if (extended === undefined)
    extendedByHeader.set(header, (extended = readExtendedForm(header.tree, workspace)))
  return extended
}

function readExtendedForm(declaration: XppTree, workspace: WorkspaceIndex): OwnTypes | null {
  for (const node of declaration.root.descendants('class_declaration')) {
    const extended = extendedBy(node)
    const form =
      extended?.formPart !== undefined &&
      findElements(workspace.index, extended.element).find(({ type }) => type === 'AxForm')
    const xml = form && readIndexedFile(workspace, form.file_path)
    const region = xml && extractXppRegions(xml)[0]
    if (!region) continue
    const header = { tree: parseXpp(region.text), shift: region.start }
    const { uri } = locationOf(workspace, form.file_path, { line: 0, character: 0 }, 0)
    return typesOfElement({ ...header, offset: 0, header, document: { uri, text: xml } })
  }
  return null
}

/** Returns the table of a data source that the form's XML declares. */
export function tableOfOwnDataSource(xml: string, name: string): string | null {
  const pattern = new RegExp(
    `<Name>${name}</Name>\\s*(?:<(?!Name>)(\\w+)>[^<]*</\\1>\\s*)*?<Table>(\\w+)</Table>`,
  )
  return pattern.exec(xml)?.[2] ?? null
}

/** Returns the innermost class at the position in plain X++. */
function classAround(code: CodePosition): OwnType | null {
  let found: XppNode | null = null
  for (const node of code.tree.root.descendants('class_declaration', 'interface_declaration')) {
    if (!found || (node.startOffset <= code.offset && code.offset <= node.endOffset)) found = node
  }
  const name = found?.field('name')?.text
  if (!found || !name) return null
  const locate = (node: XppNode) => locationInDocument(code, code, node)
  const members = [...declaredMethods(found, name, locate), ...declaredFields(code.tree, name, null, locate)]
  return { name, base: baseOfClass(found), isRecord: false, members }
}

/** Yields the methods between the braces of a class. */
function* declaredMethods(
  node: XppNode,
  owner: string,
  locate: (node: XppNode) => Location | null,
): Generator<Member, void, void> {
  for (const method of node.descendants('method_declaration')) {
    const name = method.field('name')
    if (!name || name.isMissing) continue
    yield methodMember(name.text, readMethodHeader(method.text).signature, owner, () => locate(name))
  }
}

/** Returns the types as seen from an offset in the document. */
type TypesAt = (offset: number) => OwnTypes

/** The types of elements by their headers, which all positions in an element share. */
const typesByHeader = new WeakMap<CodeText, TypesAt>()

function typesOfElement(code: CodePosition): OwnTypes {
  let typesAt = typesByHeader.get(code.header!)
  if (!typesAt) typesByHeader.set(code.header!, (typesAt = readTypes(code, code.header!)))
  return typesAt(code.offset + code.shift)
}

function readTypes(code: CodePosition, header: CodeText): TypesAt {
  const { text, uri } = code.document
  const element = readElement(text)
  if (!element) return () => ({ ...NO_PARTS, current: null, xml: text })
  const { name, type, parts, enumValues } = element
  const locate =
    ({ name, at }: Pick<ElementPart, 'name' | 'at'>) =>
    (): Location => {
      const start = { line: at.line - 1, character: at.column - 1 }
      return { uri, range: { start, end: { ...start, character: start.character + name.length } } }
    }
  const lines = new LineStarts(text)
  const methods = element.methods
    .filter((method) => method.name !== 'classDeclaration')
    .map((method) => ({ ...method, start: lines.offsetAt(method.at.line - 1, method.at.column - 1) }))
  /** The methods of a form, and of each of its data sources and controls, are in a list of their own. */
  const methodsAround = (offset: number) => {
    const from = text.lastIndexOf('<Methods', offset)
    const to = text.indexOf('</Methods>', offset)
    const formPart = formPartAt(text, offset)
    return methods
      .filter(({ start }) => start > from && (to === -1 || start < to))
      .map((method) => ({
        ...methodMember(method.name, readMethodHeader(method.source).signature, name, locate(method)),
        formPart,
      }))
  }
  const locateInHeader = (node: XppNode) => locationInDocument(code, header, node)
  const declared = [
    // Methods are typed here, and moved into <Methods> by the next save.
    ...declaredMethods(header.tree.root, name, locateInHeader),
    ...declaredFields(header.tree, name, null, locateInHeader),
    ...parts.map((part) => partMember(part.name, part.type, name, locate(part))),
    ...enumValues.map((value) => enumMember(value.name, name, locate(value))),
  ]
  const [ownClass] = header.tree.root.descendants('class_declaration', 'interface_declaration')
  const baseClass = type === 'AxClass' && ownClass ? baseOfClass(ownClass) : null
  const base = type === 'AxTable' ? baseTableIn(text) : baseClass
  const firstMethod = text.indexOf('<Method>')
  const main: OwnType = {
    name: type === 'AxForm' ? typeOfFormPart(null) : name,
    base,
    isRecord: RECORD_TYPES.includes(type),
    members: [...methodsAround(firstMethod), ...declared],
    ...(type === 'AxForm' && { extensionTarget: `formStr(${name})` }),
  }
  if (type !== 'AxForm') {
    const types = { ...NO_PARTS, current: main, parts, xml: text }
    return () => types
  }
  const partTypes = new Map<string, OwnType | null>()
  const readPartType = (typeName: string): OwnType | null => {
    const formPart = formPartOfType(typeName)
    const [kind, partName] = formPart?.split('.') ?? []
    if (!formPart || !partName) return null
    const start = startOfPartMethods(text, formPart)
    return {
      name: typeName,
      base: null,
      isRecord: false,
      members: start === -1 ? [] : methodsAround(start),
      extensionTarget: `form${kind}Str(${name}, ${partName})`,
    }
  }
  const partType = (typeName: string) => {
    let found = partTypes.get(typeName)
    if (found === undefined) partTypes.set(typeName, (found = readPartType(typeName)))
    return found
  }
  const endOfMain = text.indexOf('</Methods>')
  return (offset) => {
    const current =
      offset > endOfMain
        ? { name: THIS_PART, base: null, isRecord: false, members: methodsAround(offset) }
        : main
    return { current, form: main, parts, xml: text, partType }
  }
}

/** Returns the base class, or the type that an extension class extends. */
function baseOfClass(node: XppNode): string | null {
  const extended = extendedBy(node)
  if (!extended) return node.field('superclass')?.text ?? null
  return extended.formPart === undefined ? extended.element : typeOfFormPart(extended.formPart)
}

/** What the attribute `ExtensionOf` of a class names. */
export interface ExtendedElement {
  /** The function that names it, in lower case, such as "tablestr". */
  kind: string
  element: string
  formPart: FormPart
}

const PART_KINDS: Record<string, 'DataSource' | 'Control' | 'Field'> = {
  formdatasourcestr: 'DataSource',
  formdatafieldstr: 'Field',
  formcontrolstr: 'Control',
}

/** Returns null for a class that doesn't extend another element in this way. */
export function extendedBy(type: XppNode): ExtendedElement | null {
  for (const { text } of type.childrenOfType('attribute')) {
    const [, name = '', names = ''] = /^ExtensionOf\s*\(\s*(\w+Str)\s*\(([^)]*)/i.exec(text) ?? []
    const [element, ...parts] = names.match(/\w+/g) ?? []
    if (!element) continue
    const kind = name.toLowerCase()
    const partKind = PART_KINDS[kind]
    const part = partKind && parts.length > 0 ? formPartNamed(partKind, parts.at(-1)!) : null
    return { kind, element, formPart: kind.startsWith('form') ? part : undefined }
  }
  return null
}
