import { relative } from 'node:path'
import { canonicalUriToFsPath } from '@tarn-forge/common/canonical-file-uri'
import { LineStarts } from '@tarn-forge/common/line-starts'
import { MAX_REFERENCES } from '@tarn-forge/common/max-references'
import { candidateFilesForSourceWord, findElements } from '@tarn-forge/metadata-index'
import { methodNameOffset } from '@tarn-forge/metadata-index/xpp-header'
import type { Location } from 'vscode-languageserver/node'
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
  /** Can exclude occurrences by their offset in a file's text. */
  isWanted?(text: string, offset: number): boolean
}

/**
 * Finds the word in X++ code and in the files of elements with that name. Reads only the candidate files from the
 * index, in path order.
 */
export function findReferencesIndexed(
  workspace: WorkspaceIndex,
  word: string,
  { near, isWanted = () => true }: ReferenceOptions = {},
): FoundReferences {
  const inSources = candidateFilesForSourceWord(workspace.index, word, MAX_CANDIDATE_FILES)
  const named = findElements(workspace.index, word).map((element) => element.file_path)
  const [model] = relative(workspace.root, canonicalUriToFsPath(near ?? '') ?? '').split(/[\\/]/)
  const nearby = near ? candidateFilesForSourceWord(workspace.index, word, MAX_CANDIDATE_FILES, model) : []
  const locations: Location[] = []
  for (const file of new Set([...nearby.sort(), ...[...inSources, ...named].sort()])) {
    const text = readIndexedFile(workspace, file)
    if (text === null) continue
    const lines = new LineStarts(text)
    for (const offset of wordOffsets(text, word)) {
      if (!isWanted(text, offset)) continue
      locations.push(locationOf(workspace, file, lines.positionAt(offset), word.length))
      if (locations.length === MAX_REFERENCES) return { locations, truncated: true }
    }
  }
  return { locations, truncated: inSources.length === MAX_CANDIDATE_FILES }
}

/** Finds the references to a method that are neither declarations of a method with that name nor in a comment. */
export function findUsesIndexed(workspace: WorkspaceIndex, name: string, near?: string): FoundReferences {
  const isWanted = (text: string, offset: number) => {
    if (text.startsWith('<Name>', offset - '<Name>'.length)) return false
    const section = text.lastIndexOf(CDATA, offset)
    if (section === -1 || text.lastIndexOf(']]>', offset) > section) return true
    const start = section + CDATA.length
    return !isInComment(text.slice(start, offset)) && methodNameOffset(text.slice(start)) !== offset - start
  }
  return findReferencesIndexed(workspace, name, { near, isWanted })
}

const CDATA = '<![CDATA['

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
