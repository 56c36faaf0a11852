import { join } from 'node:path'
import { isClassDeclaration } from '@tarn-forge/common/ax-class-xml'
import type { FileVersion } from '@tarn-forge/metadata-index/element-file'
import { type DeclaredVariable, declaredVariables } from '@tarn-forge/xpp-parser'
import type { CodePosition } from './code-position'
import type { DeclaringType } from './declaring-type'
import { isSameName } from './members'
import { tableOfOwnDataSource } from './own-type'
import { type WordUse, wordUsesIn } from './word-uses'
import { versionOf, type WorkspaceIndex } from './workspace'

type MemberKind = 'method' | 'field'

/** A file in which every word with the name of a member is excluded because of the types before it. */
interface ExcludedFile extends FileVersion {
  /** Each with a line break. In a string of their own, since a part of a text keeps all of it in memory. */
  types: string
}

/** Each takes some hundred bytes. */
const MAX_EXCLUDED_FILES = 50_000

/** The oldest come first. */
const excludedFiles = new Map<string, ExcludedFile>()

/**
 * Excludes words, and whole files, that surely don't name the member. Hundreds of files call `insert` or `run`, and an
 * editor counts the references to these methods for one type after the other.
 */
export function createExclusion(
  workspace: WorkspaceIndex,
  type: DeclaringType,
  kind: MemberKind,
  name: string,
) {
  const { root } = workspace
  /** `receiver` is a type, or a call that returns one: `Type::method`. */
  const isUnrelated = (receiver: string) => {
    const [owner = '', method] = receiver.split('::')
    const found = method === undefined ? owner : type.returnTypeOf(owner, method)
    return found !== null && type.relationTo(found) === 'none'
  }
  const keyOf = (file: string) => [kind, type.isGlobal, name.toLowerCase(), join(root, file)].join('\n')

  function remember(file: string, types: Iterable<string>) {
    const version = versionOf(workspace, file)
    if (!version) return
    const [oldest] = excludedFiles.keys()
    if (excludedFiles.size >= MAX_EXCLUDED_FILES) excludedFiles.delete(oldest!)
    excludedFiles.set(keyOf(file), { ...version, types: [...types, ''].join('\n') })
  }

  return {
    /** Whether the file is known to have no word that can name the member. */
    hasFile(file: string): boolean {
      if (isFormOf(type, file)) return false
      const known = excludedFiles.get(keyOf(file))
      if (!known?.types.split('\n').every((type) => type === '' || isUnrelated(type))) return false
      const version = versionOf(workspace, file)
      return version?.size === known.size && version.modified === known.modified
    },
    /** Returns the words in the file that can name the member. */
    usesIn(document: CodePosition['document'], file: string): WordUse[] {
      const types = new Set<string>()
      const isExcluded = createWordExclusion(type, kind, document, (other) => {
        types.add(other)
        return isUnrelated(other)
      })
      let isWholeFile = true
      const uses = wordUsesIn(document, name, (offset) => {
        const isWanted = !isExcluded(offset, name.length)
        isWholeFile &&= !isWanted
        return isWanted
      })
      if (isWholeFile) remember(file, types)
      return uses
    },
  }
}

const LOOK_BEHIND = 100
const MAX_CALL_LENGTH = 200
/** Longer methods are left to the parser, so that no text is searched too often. */
const MAX_METHOD_LENGTH = 20_000
const SECTION_START = '<![CDATA['
const SECTION_END = ']]>'

/**
 * Returns a function that reports whether the word at an offset surely means something else: it follows a type, or a
 * variable of a type, to which the member has no relation, or it declares a method, or is a word in a comment. Since it
 * reads only the text of the file around the word, it is much faster than a matcher, but leaves many words to that.
 */
function createWordExclusion(
  type: DeclaringType,
  kind: MemberKind,
  { uri, text }: CodePosition['document'],
  isUnrelated: (receiver: string) => boolean,
): (offset: number, length: number) => boolean {
  /** The code of each method and the variables in it, by the offset of the code. */
  const sections = new Map<number, { code: string; variables: DeclaredVariable[] }>()
  const { folder, name: element } = elementOf(uri)
  const isForm = folder === 'AxForm'
  const isInOwnForm = isFormOf(type, uri)

  function sectionAt(start: number) {
    let section = sections.get(start)
    if (!section) {
      const [code = ''] = text.slice(start, start + MAX_METHOD_LENGTH).split(SECTION_END, 1)
      sections.set(start, (section = { code, variables: declaredVariables(code) }))
    }
    return section
  }

  /** A class can have a field with the name of a variable in another block, so the variable must be in scope. */
  function isUnrelatedVariable(name: string, offset: number): boolean {
    const from = Math.max(0, offset - MAX_METHOD_LENGTH)
    const section = text.slice(from, offset).lastIndexOf(SECTION_START)
    if (section === -1) return false
    const start = from + section + SECTION_START.length
    const { code, variables } = sectionAt(start)
    const declared =
      variables.findLast(
        (variable) =>
          variable.start < offset - start && offset - start < variable.end && isSameName(variable.name, name),
      ) ?? classField(name, code)
    return declared !== undefined && isUnrelated(declared.type)
  }

  /** Returns the field of the class that the name means in a method, unless it may be a variable of another kind. */
  function classField(name: string, method: string): DeclaredVariable | undefined {
    fields ??= classFields()
    const found = fields.find((field) => isSameName(field.name, name))
    return found && !new RegExp(`\\w\\s+${name}\\s*[;=,)[]`, 'i').test(method) ? found : undefined
  }
  let fields: DeclaredVariable[] | undefined

  function classFields(): DeclaredVariable[] {
    const at = text.indexOf(SECTION_START)
    const { code, variables } = sectionAt(at + SECTION_START.length)
    return text.slice(0, at).trimEnd().endsWith('<Declaration>') || isClassDeclaration(code) ? variables : []
  }

  return (offset, length) => {
    const before = text.slice(Math.max(0, offset - LOOK_BEHIND), offset)
    if (/\)\s*\.\s*$/.test(before)) {
      const call = callAtEnd(text.slice(Math.max(0, offset - MAX_CALL_LENGTH), offset))
      return call !== null && isUnrelated(call)
    }
    const [, outer = '', name, separator] = /([\w.:)\]]?)\s*\b(\w+)\s*(::|\.)\s*$/.exec(before) ?? []
    if (!name) {
      // The name of a method in markup repeats that of its code, and that of a field declares another.
      if (before.endsWith('<Name>')) return true
      // The indexes and field groups of a table have only its own fields.
      if (kind === 'field' && folder === 'AxTable' && before.endsWith('<DataField>')) return true
      const after = text.slice(offset + length, offset + length + LOOK_BEHIND)
      if (isForm && before.endsWith('<DataMethod>')) {
        const [, dataSource] = /^<\/DataMethod>\s*<DataSource>(\w+)</.exec(after) ?? []
        const table = dataSource && tableOfOwnDataSource(text, dataSource)
        return table ? !isInOwnForm && isUnrelated(table) : false
      }
      const isCalled = /^\s*\(/.test(after)
      // Most of the others are in comments: the name of a method is called, an argument, a string or an event.
      if (!isCalled) return kind === 'method' && /(?:\w\s|\/\/)\s*$/.test(before) && !/^\s*[+-]=/.test(after)
      if (/\bnext\s*$/i.test(before)) return isUnrelated(element)
      return !type.isGlobal && /[\w;{})]\s*$/.test(before)
    }
    if (separator === '::') return isUnrelated(name)
    if (/[.:)\]]/.test(outer)) return false
    if (isForm && /^(?:this|element)$/i.test(name)) return !isInOwnForm
    if (/^this$/i.test(name)) return isUnrelated(element)
    return isUnrelatedVariable(name, offset)
  }
}

/** Whether the member belongs to the form in the file, where "this" and "element" can mean its owner. */
function isFormOf({ formPart, own }: DeclaringType, path: string): boolean {
  const { folder, name } = elementOf(path)
  return formPart !== undefined && folder === 'AxForm' && own.has(name.toLowerCase())
}

function elementOf(path: string): { folder: string; name: string } {
  const [, folder = '', name = ''] = /([^/]*)\/([^/]*)\.xml$/i.exec(path) ?? []
  return { folder, name }
}

/** Returns the type of `new Type(…).`, or `Type::method` of `Type::method(…).`; null for any other end of the code. */
function callAtEnd(code: string): string | null {
  let depth = 0
  for (let at = code.lastIndexOf(')'); at >= 0; at--) {
    const symbol = code[at]!
    if (symbol === ')') depth++
    else if (symbol === '(' && --depth === 0) {
      const [, created, called] = CALL.exec(code.slice(0, at)) ?? []
      return created ?? called?.replace(/\s/g, '') ?? null
    }
    // The brackets in strings and comments don't count.
    else if (`'"/;{}`.includes(symbol)) return null
  }
  return null
}

const CALL = /(?:\bnew\s+(\w+)|(?<![.:]\s*)\b(\w+\s*::\s*\w+))\s*$/i
