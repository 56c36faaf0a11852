import { relative } from 'node:path'
import { canonicalUriToFsPath } from '@tarn-forge/common/canonical-file-uri'
import { LineStarts } from '@tarn-forge/common/line-starts'
import { MAX_REFERENCES } from '@tarn-forge/common/max-references'
import { candidateFilesForSourceWord, findElements } from '@tarn-forge/metadata-index'
import {
  filesBindingField,
  filesBindingMethod,
  METHOD_PROPERTIES,
  readDataBindings,
  tableAndDerived,
} from '@tarn-forge/metadata-index/data-bindings'
import { methodNameOffset } from '@tarn-forge/metadata-index/xpp-header'
import type { Location } from 'vscode-languageserver/node'
import type { TableField } from './markup-names'
import { isSameName } from './members'
import { wordOffsets } from './words'
import { locationOf, readIndexedFile, type WorkspaceIndex } from './workspace'

interface FoundReferences {
  locations: Location[]
  /** Whether a limit was reached, so that the list may be incomplete. */
  truncated: boolean
}

const MAX_CANDIDATE_FILES = 500

interface ReferenceOptions {
  /** The URI of the document from which the user asks. Its package comes first, since common names reach a limit. */
  near?: string
  /** Files to search in addition to those whose code has the word. */
  files?: string[]
  /** Returns the offsets of the references in a file, in order. By default, every whole word is one. */
  offsetsIn?(text: string, file: string): Iterable<number>
}

/**
 * Finds the word in X++ code and in the files of elements with that name. Reads only the candidate files from the
 * index, in path order.
 */
export function findReferencesIndexed(
  workspace: WorkspaceIndex,
  word: string,
  { near, files = [], offsetsIn = (text) => wordOffsets(text, word) }: ReferenceOptions = {},
): FoundReferences {
  const inSources = candidateFilesForSourceWord(workspace.index, word, MAX_CANDIDATE_FILES)
  const named = findElements(workspace.index, word).map((element) => element.file_path)
  const [model] = relative(workspace.root, canonicalUriToFsPath(near ?? '') ?? '').split(/[\\/]/)
  const nearby = near ? candidateFilesForSourceWord(workspace.index, word, MAX_CANDIDATE_FILES, model) : []
  const locations: Location[] = []
  for (const file of new Set([...nearby.sort(), ...[...inSources, ...named, ...files].sort()])) {
    const text = readIndexedFile(workspace, file)
    if (text === null) continue
    const lines = new LineStarts(text)
    for (const offset of offsetsIn(text, file)) {
      locations.push(locationOf(workspace, file, lines.positionAt(offset), word.length))
      if (locations.length === MAX_REFERENCES) return { locations, truncated: true }
    }
  }
  return { locations, truncated: inSources.length === MAX_CANDIDATE_FILES }
}

/**
 * Finds the references to a method that are neither declarations of a method with that name nor in a comment. The
 * controls and fields that show its value are references, too.
 */
export function findUsesIndexed(workspace: WorkspaceIndex, name: string, near?: string): FoundReferences {
  return findReferencesIndexed(workspace, name, {
    near,
    files: filesBindingMethod(workspace.index, name),
    *offsetsIn(text) {
      for (const { offset, code, tag } of occurrencesOf(text, name)) {
        const isUse =
          code === null
            ? METHOD_PROPERTIES.has(tag)
            : !isInComment(text.slice(code, offset)) && methodNameOffset(text.slice(code)) !== offset - code
        if (isUse) yield offset
      }
    },
  })
}

/** Finds a table's field: its declaration, its name in code, and what binds it in forms, views and queries. */
export function findFieldReferences(
  workspace: WorkspaceIndex,
  { table, name }: TableField,
  near?: string,
): FoundReferences {
  const { index } = workspace
  const tables = tableAndDerived(index, table)
  const declaring = findElements(index, table).map((element) => element.file_path)
  const readFile = (path: string) => readIndexedFile(workspace, path)
  return findReferencesIndexed(workspace, name, {
    near,
    files: [...declaring, ...filesBindingField(index, tables, name)],
    offsetsIn(text, file) {
      const bindings = readDataBindings(index, text, readFile, name).filter((binding) =>
        binding.tables.some((bound) => tables.some((wanted) => isSameName(wanted, bound))),
      )
      const bound = new Set(bindings.map(({ at }) => at))
      const isDeclared = (offset: number) =>
        declaring.includes(file) && FIELD_START.test(text.slice(Math.max(0, offset - 200), offset))
      return [...occurrencesOf(text, name)].flatMap(({ offset, code }) =>
        code !== null || bound.has(offset) || isDeclared(offset) ? offset : [],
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
      const [, name] = /^<([^\s>/]+)[^>]*>/.exec(text.slice(tag, offset)) ?? []
      if (name) yield { offset, code: null, tag: name }
    }
  }
}

/** A string that is not closed has an empty group. */
const STRING = /"(?:\\.|[^"\\])*("?)|'(?:\\.|[^'\\])*('?)/g

/** Whether the code ends inside a comment. */
function isInComment(code: string): boolean {
  if (code.lastIndexOf('/*') > code.lastIndexOf('*/')) return true
  const line = code.slice(code.lastIndexOf('\n') + 1)
  return line
    .replace(STRING, (text, ...closing) => (closing.slice(0, 2).includes('') ? text : ''))
    .includes('//')
}
