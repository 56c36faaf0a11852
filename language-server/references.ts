import { relative } from 'node:path'
import { canonicalUriToFsPath } from '@tarn-forge/common/canonical-file-uri'
import { LineStarts } from '@tarn-forge/common/line-starts'
import { MAX_REFERENCES } from '@tarn-forge/common/max-references'
import {
  candidateFilesForMethod,
  candidateFilesForSourceWord,
  createModelFinder,
  findElements,
  isMicrosoftModel,
  listModels,
} from '@tarn-forge/metadata-index'
import {
  filesBindingField,
  filesBindingMethod,
  METHOD_PROPERTIES,
  readDataBindings,
  tableAndDerived,
} from '@tarn-forge/metadata-index/data-bindings'
import type { Location } from 'vscode-languageserver/node'
import type { TableField } from './markup-names'
import { classAndBases, isSameName, ownersNamed, RECORD_TYPES } from './members'
import type { EnumValue } from './name-resolution'
import { canName, isMember, isMethodDeclaration, type NameKind, tableInQueries } from './name-syntax'
import { wordOffsets } from './words'
import { locationOf, readIndexedFile, type WorkspaceIndex } from './workspace'

export interface FoundReferences {
  locations: Location[]
  /** Whether a limit was reached, so that the list may be incomplete. */
  truncated: boolean
}

const MAX_CANDIDATE_FILES = 500

/** Returns the offsets of the references in a file, in order. */
type OffsetsIn = (text: string, file: string) => Iterable<number>

interface ReferenceOptions {
  /** The URI of the document from which the user asks. Its model comes first, since common names reach a limit. */
  near?: string
  /** The type that declares the name. Code that mentions it, or one of its base classes, precedes the rest of its model. */
  owner?: string | null
  /** Files to search in addition to those whose code has the word. They precede the rest of their model, too. */
  files?: string[]
  /** By default, every whole word is a reference. */
  offsetsIn?: OffsetsIn
  /** Returns the files whose code can have references, with `type` only those that mention it. */
  findCandidates?(filter: { type?: string; models?: string[] }): string[]
}

/** Finds the word in X++ code and in the files of elements with that name. */
export function findReferencesIndexed(
  workspace: WorkspaceIndex,
  word: string,
  {
    near,
    owner = null,
    files = [],
    offsetsIn = (text) => Array.from(occurrencesOf(text, word), ({ offset }) => offset),
    findCandidates = ({ type, models }) =>
      candidateFilesForSourceWord(workspace.index, type ? [type, word] : word, MAX_CANDIDATE_FILES, models),
  }: ReferenceOptions = {},
): FoundReferences {
  const { index } = workspace
  const related = new Set(files)
  for (const type of classAndBases(workspace, owner)) {
    for (const file of findCandidates({ type })) related.add(file)
  }
  const inSources = findCandidates({})
  const named = findElements(index, word).map((element) => element.file_path)
  const { own } = ownModels(workspace, near)
  const nearby = own.flatMap((models) => findCandidates({ models }))
  const others = [...nearby, ...inSources, ...named, ...openFilesWith(workspace, word)]
  const { locations, truncated } = searchFiles(workspace, [related, others], word, offsetsIn, near)
  return { locations, truncated: truncated || inSources.length >= MAX_CANDIDATE_FILES }
}

/**
 * Reads the files until there are enough references: those of the user's own models first, and within a model one
 * group after the other, each in path order.
 */
export function searchFiles(
  workspace: WorkspaceIndex,
  groups: Iterable<string>[],
  word: string,
  offsetsIn: OffsetsIn,
  near?: string,
): FoundReferences {
  const { rankOf } = ownModels(workspace, near)
  const locations: Location[] = []
  for (const file of inOrder(groups, rankOf)) {
    const text = readIndexedFile(workspace, file)
    if (text === null) continue
    const lines = new LineStarts(text)
    for (const offset of offsetsIn(text, file)) {
      locations.push(locationOf(workspace, file, lines.positionAt(offset), word.length))
      if (locations.length === MAX_REFERENCES) return { locations, truncated: true }
    }
  }
  return { locations, truncated: false }
}

/**
 * Returns the models whose references come first: that of the document, then all others that aren't Microsoft's.
 * If the document is Microsoft's, its model comes second.
 */
function ownModels({ root, index }: WorkspaceIndex, near: string | undefined) {
  if (near === undefined) return { own: [], rankOf: () => 0 }
  const models = listModels(index)
  const names = new Set(models.map(({ name }) => name.toLowerCase()))
  const findModelOf = createModelFinder(models.map(({ descriptor_path }) => descriptor_path))
  const modelOf = (path: string) => findModelOf(path).toLowerCase()
  const path = relative(root, canonicalUriToFsPath(near) ?? '')
  const current = path.startsWith('..') ? '' : modelOf(path)
  const custom = models.flatMap(({ name, publisher }) =>
    isMicrosoftModel(name, publisher) ? [] : name.toLowerCase(),
  )
  const others = custom.filter((name) => name !== current)
  const isMicrosoft = names.has(current) && !custom.includes(current)
  const groups = isMicrosoft ? [others, [current]] : [[current], others]
  const own = groups.filter(([name = '']) => name !== '')
  const ranks = new Map(own.flatMap((group, rank) => group.map((name) => [name, rank])))
  return { own, rankOf: (path: string) => ranks.get(modelOf(path)) ?? own.length }
}

function inOrder(groups: Iterable<string>[], rankOf: (file: string) => number): string[] {
  const groupOf = new Map<string, number>()
  for (const [number, files] of groups.entries()) {
    for (const file of files) if (!groupOf.has(file)) groupOf.set(file, number)
  }
  const ranked = [...groupOf].map(([file, group]) => ({ file, rank: rankOf(file) * groups.length + group }))
  ranked.sort((a, b) => a.rank - b.rank || (a.file < b.file ? -1 : 1))
  return ranked.map(({ file }) => file)
}

/** Returns the open element files that have the word, which the index may not know yet. */
function openFilesWith({ root, openDocuments }: WorkspaceIndex, word: string): string[] {
  return [...openDocuments].flatMap(([uri, document]) => {
    const path = relative(root, canonicalUriToFsPath(uri) ?? '').replaceAll('\\', '/')
    const isElement = !/^\.\.\/|^\w:|^\//.test(path) && /\.xml$/i.test(path)
    return isElement && !wordOffsets(document.getText(), word).next().done ? path : []
  })
}

/**
 * Finds the references to an element. Most variables are named after their type, in another letter case, and fields
 * after their extended data type. They are left out.
 */
export function findElementReferences(
  workspace: WorkspaceIndex,
  word: string,
  near: string,
): FoundReferences {
  const names = new Set(findElements(workspace.index, word).map(({ name }) => name))
  if (names.size === 0) return findReferencesIndexed(workspace, word, { near })
  return findReferencesIndexed(workspace, word, {
    near,
    *offsetsIn(text) {
      const isTable = tableInQueries(text, word)
      for (const { offset, code } of occurrencesOf(text, word)) {
        const isReference =
          code === null ||
          canName('type', text, offset, word.length) ||
          isTable(offset) ||
          (names.has(text.slice(offset, offset + word.length)) && !isMember(text, offset))
        if (isReference) yield offset
      }
    },
  })
}

/** Finds the value of an enum, such as `SalesStatus::None`, but not those of other enums with the same name. */
export function findEnumValueReferences(
  workspace: WorkspaceIndex,
  { enumName, value }: EnumValue,
  near: string,
): FoundReferences {
  const declaring = ownersNamed(workspace, enumName, ['AxEnum']).map((element) => element.file_path)
  const qualifier = new RegExp(`\\b${enumName}\\s*::\\s*$`, 'i')
  return findReferencesIndexed(workspace, value, {
    near,
    findCandidates: ({ models }) => [
      ...candidateFilesForSourceWord(workspace.index, `${enumName}::${value}`, MAX_CANDIDATE_FILES, models),
      ...declaring,
    ],
    *offsetsIn(text, file) {
      for (const { offset, code, tag } of occurrencesOf(text, value)) {
        const isReference =
          code === null
            ? tag === 'Name' && declaring.includes(file)
            : qualifier.test(text.slice(Math.max(code, offset - enumName.length - 20), offset))
        if (isReference) yield offset
      }
    },
  })
}

/** Whether the word at the offset is the name of a label, such as "@SalesAndMarketing:Customer". */
function isLabel(text: string, offset: number): boolean {
  return text[offset - 1] === ':' && /@\w+:$/.test(text.slice(Math.max(0, offset - 100), offset))
}

interface MethodOptions extends Pick<ReferenceOptions, 'near' | 'owner'> {
  /** The element with the method's code. For a method of an extension class, that class. */
  declaredIn?: string | null
}

/**
 * Finds the references to a method that are neither declarations of a method with that name nor in a comment. The
 * controls and fields that show its value are references, too.
 */
export function findUsesIndexed(
  workspace: WorkspaceIndex,
  name: string,
  options: MethodOptions = {},
): FoundReferences {
  return findMethod(workspace, name, options, ({ offset, code, tag }, text) =>
    code === null
      ? METHOD_PROPERTIES.has(tag)
      : textAround(text.slice(code, offset)) !== 'comment' && !isMethodDeclaration(text, offset),
  )
}

/** Like `findUsesIndexed`, with the declarations and comments. */
export function findMethodReferences(
  workspace: WorkspaceIndex,
  name: string,
  options: MethodOptions,
): FoundReferences {
  return findMethod(
    workspace,
    name,
    options,
    ({ offset, code, tag }, text) =>
      code !== null ||
      METHOD_PROPERTIES.has(tag) ||
      METHOD_START.test(text.slice(Math.max(0, offset - 100), offset)),
  )
}

function findMethod(
  workspace: WorkspaceIndex,
  name: string,
  options: MethodOptions,
  isWanted: (occurrence: Occurrence, text: string) => boolean,
): FoundReferences {
  const type = options.owner ?? options.declaredIn
  if (type && isSameName(name, 'new')) return findConstructorCalls(workspace, type, options)
  return findReferencesIndexed(workspace, name, {
    near: options.near,
    owner: options.owner,
    files: filesBindingMethod(workspace.index, name, options.declaredIn ?? null),
    findCandidates: (filter) => candidateFilesForMethod(workspace.index, name, MAX_CANDIDATE_FILES, filter),
    *offsetsIn(text) {
      for (const occurrence of occurrencesOf(text, name)) {
        const { offset, code } = occurrence
        if (isLabel(text, offset) || !canBeIn(code, 'method', text, offset, name)) continue
        if (isWanted(occurrence, text)) yield offset
      }
    },
  })
}

function findConstructorCalls(
  workspace: WorkspaceIndex,
  type: string,
  { near }: MethodOptions,
): FoundReferences {
  return findReferencesIndexed(workspace, type, {
    near,
    findCandidates: ({ models }) =>
      candidateFilesForSourceWord(workspace.index, `new ${type}`, MAX_CANDIDATE_FILES, models),
    *offsetsIn(text) {
      for (const { offset, code } of occurrencesOf(text, type)) {
        if (code === null) continue
        const before = text.slice(code, offset)
        if (/\bnew\s+$/i.test(before) && textAround(before) === null) yield offset
      }
    },
  })
}

/** Whether the name can be that of a method or field. A comment can contain it, but a string has to consist of it. */
function canBeIn(code: number | null, kind: NameKind, text: string, offset: number, name: string): boolean {
  if (code === null || canName(kind, text, offset, name.length)) return true
  const before = text.slice(code, offset)
  const around = textAround(before)
  const isWholeString = () =>
    /["'](?:\w+(?:::|\.))?$/.test(before.slice(-100)) && /["']/.test(text.charAt(offset + name.length))
  return around === 'comment' || (around === 'string' && isWholeString())
}

/** Finds a table's field: its declaration, its name in code, and what binds it in forms, views and queries. */
export function findFieldReferences(
  workspace: WorkspaceIndex,
  { table, name }: TableField,
  near?: string,
): FoundReferences {
  const { index } = workspace
  const tables = tableAndDerived(index, table)
  const declaring = ownersNamed(workspace, table, RECORD_TYPES).map((element) => element.file_path)
  const readFile = (path: string) => readIndexedFile(workspace, path)
  return findReferencesIndexed(workspace, name, {
    near,
    owner: table,
    files: [...declaring, ...filesBindingField(index, tables, name)],
    offsetsIn(text, file) {
      const bindings = readDataBindings(index, text, readFile, name).filter((binding) =>
        binding.tables.some((bound) => tables.some((wanted) => isSameName(wanted, bound))),
      )
      const bound = new Set(bindings.map(({ at }) => at))
      const isDeclared = (offset: number) =>
        declaring.includes(file) && FIELD_START.test(text.slice(Math.max(0, offset - 200), offset))
      return [...occurrencesOf(text, name)].flatMap(({ offset, code }) =>
        (code !== null && !isLabel(text, offset) && canBeIn(code, 'field', text, offset, name)) ||
        bound.has(offset) ||
        isDeclared(offset)
          ? offset
          : [],
      )
    },
  })
}

interface Occurrence {
  offset: number
  /** The offset at which the code that contains it begins; null in markup. */
  code: number | null
  /** In markup, the name of the tag before it. */
  tag: string
}

const CDATA = '<![CDATA['
/** What precedes the name of a method in markup. */
const METHOD_START = /<Method>\s*<Name>$/
/** What precedes the name in the declaration of a table's field. */
const FIELD_START = /<Ax\w*Field(?:\s[^>]*)?>\s*<Name>$/

/** Yields the whole words in the code and in the property values of an element file. */
function* occurrencesOf(text: string, word: string): Generator<Occurrence, void, void> {
  let section = text.indexOf(CDATA)
  let end = section === -1 ? -1 : text.indexOf(']]>', section)
  let tag = 0
  let searchedTo = 0
  for (const offset of wordOffsets(text, word)) {
    while (section !== -1 && end !== -1 && end < offset) {
      section = text.indexOf(CDATA, end)
      end = section === -1 ? -1 : text.indexOf(']]>', section)
    }
    if (section !== -1 && section < offset) yield { offset, code: section + CDATA.length, tag: '' }
    else {
      // A property can be megabytes long, so no text is searched twice.
      const last = text.slice(searchedTo, offset).lastIndexOf('<')
      if (last !== -1) tag = searchedTo + last
      searchedTo = offset
      const [start, name] = /^<([^\s>/]+)[^>]*>/.exec(text.slice(tag, offset)) ?? []
      // Some files store their code escaped instead of in CDATA sections.
      const isCode = name === 'Source' || name === 'Declaration'
      if (name) yield { offset, code: isCode ? tag + start!.length : null, tag: name }
    }
  }
}

/** A string that is not closed has an empty group. */
const STRING = /"(?:\\.|[^"\\])*("?)|'(?:\\.|[^'\\])*('?)/g

/** Returns what the code ends inside of; null outside comments and strings. */
function textAround(code: string): 'comment' | 'string' | null {
  if (code.lastIndexOf('/*') > code.lastIndexOf('*/')) return 'comment'
  const line = code.slice(code.lastIndexOf('\n') + 1)
  const open = line.replace(STRING, (text, ...closing) => (closing.slice(0, 2).includes('') ? text : ''))
  const [start] = /\/\/|["']/.exec(open) ?? []
  if (!start) return null
  return start === '//' ? 'comment' : 'string'
}
