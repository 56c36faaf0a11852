import { LineStarts } from '@tarn-forge/common/line-starts'
import { type ElementPart, readElement } from '@tarn-forge/metadata-index/element-xml'
import { readMethodHeader } from '@tarn-forge/metadata-index/xpp-header'
import type { XppNode } from '@tarn-forge/xpp-parser'
import type { Location } from 'vscode-languageserver/node'
import { type CodePosition, locationInDocument } from './code-position'
import {
  declaredFields,
  enumMember,
  type Member,
  methodMember,
  type OwnType,
  partMember,
  RECORD_TYPES,
} from './members'

/** The types that the open document declares, as seen from one of its methods. */
export interface OwnTypes {
  /** The type of "this"; null outside a class. */
  current: OwnType | null
  /** The type of "element", in a form. */
  form: OwnType | null
  /** The data sources, controls and other parts of the element. */
  parts: ElementPart[]
}

export function ownTypesAt(code: CodePosition): OwnTypes {
  return code.header ? typesOfElement(code) : { current: classAround(code), form: null, parts: [] }
}

/** Returns the innermost class at the position in plain X++. */
function classAround(code: CodePosition): OwnType | null {
  let found: XppNode | null = null
  for (const node of code.tree.root.descendants('class_declaration', 'interface_declaration')) {
    if (!found || (node.startOffset <= code.offset && code.offset <= node.endOffset)) found = node
  }
  const name = found?.field('name')?.text
  if (!found || !name) return null
  const members: Member[] = []
  for (const method of found.descendants('method_declaration')) {
    const node = method.field('name')
    if (!node || node.isMissing) continue
    const { signature } = readMethodHeader(method.text)
    members.push(methodMember(node.text, signature, name, () => locationInDocument(code, code, node)))
  }
  members.push(...declaredFields(code.tree, name, null, (node) => locationInDocument(code, code, node)))
  return { name, base: baseOfClass(found), isRecord: false, members }
}

function typesOfElement(code: CodePosition): OwnTypes {
  const { text, uri } = code.document
  const lines = new LineStarts(text)
  const element = readElement(text)
  if (!element) return { current: null, form: null, parts: [] }
  const { name, type, methods, parts, enumValues } = element
  const locate =
    ({ name, at }: Pick<ElementPart, 'name' | 'at'>) =>
    (): Location => {
      const start = { line: at.line - 1, character: at.column - 1 }
      return { uri, range: { start, end: { ...start, character: start.character + name.length } } }
    }
  /** The methods of a form, and of each of its data sources and controls, are in a list of their own. */
  const methodsAround = (offset: number, owner: string) => {
    const from = text.lastIndexOf('<Methods', offset)
    const to = text.indexOf('</Methods>', offset)
    return methods
      .filter(({ name, at }) => {
        const start = lines.offsetAt(at.line - 1, at.column - 1)
        return name !== 'classDeclaration' && start > from && (to === -1 || start < to)
      })
      .map((method) =>
        methodMember(method.name, readMethodHeader(method.source).signature, owner, locate(method)),
      )
  }
  const header = code.header!
  const fields = [
    ...declaredFields(header.tree, name, null, (node) => locationInDocument(code, header, node)),
    ...parts.map((part) => partMember(part.name, part.type, name, locate(part))),
    ...enumValues.map((value) => enumMember(value.name, name, locate(value))),
  ]
  const [ownClass] = header.tree.root.descendants('class_declaration', 'interface_declaration')
  const base = type === 'AxClass' && ownClass ? baseOfClass(ownClass) : null
  const firstMethod = text.indexOf('<Method>')
  // A form can have the same name as a table, so its type is known by the variable that holds the form.
  const main: OwnType = {
    name: type === 'AxForm' ? 'element' : name,
    base,
    isRecord: RECORD_TYPES.includes(type),
    members: [...methodsAround(firstMethod, name), ...fields],
  }
  if (type !== 'AxForm') return { current: main, form: null, parts }
  const offset = code.offset + code.shift
  const isInPart = offset > text.indexOf('</Methods>')
  const part: OwnType = { name: 'this', base: null, isRecord: false, members: methodsAround(offset, name) }
  return { current: isInPart ? part : main, form: main, parts }
}

/** Returns the base class, or the type that an extension class extends. */
function baseOfClass(node: XppNode): string | null {
  for (const attribute of node.childrenOfType('attribute')) {
    const extended = /^ExtensionOf\s*\(\s*\w+Str\s*\(\s*(\w+)\s*\)/i.exec(attribute.text)?.[1]
    if (extended) return extended
  }
  return node.field('superclass')?.text ?? null
}
