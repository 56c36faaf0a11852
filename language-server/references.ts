import { LineStarts } from '@tarn-forge/common/line-starts'
import { candidateFilesForSourceWord, findElements } from '@tarn-forge/metadata-index'
import type { Location } from 'vscode-languageserver/node'
import { wordOffsets } from './words'
import { locationOf, readIndexedFile, type WorkspaceIndex } from './workspace'

interface FoundReferences {
  locations: Location[]
  /** Whether a limit was reached, so that the list may be incomplete. */
  truncated: boolean
}

const MAX_REFERENCES = 200
const MAX_CANDIDATE_FILES = 500

/**
 * Finds the word in X++ code and in the files of elements with that name. Reads only the candidate files from the
 * index, in path order.
 */
export function findReferencesIndexed(workspace: WorkspaceIndex, word: string): FoundReferences {
  const inSources = candidateFilesForSourceWord(workspace.index, word, MAX_CANDIDATE_FILES)
  const named = findElements(workspace.index, word).map((element) => element.file_path)
  const locations: Location[] = []
  for (const file of [...new Set([...inSources, ...named])].sort()) {
    const text = readIndexedFile(workspace, file)
    if (text === null) continue
    const lines = new LineStarts(text)
    for (const offset of wordOffsets(text, word)) {
      locations.push(locationOf(workspace, file, lines.positionAt(offset), word.length))
      if (locations.length === MAX_REFERENCES) return { locations, truncated: true }
    }
  }
  return { locations, truncated: inSources.length === MAX_CANDIDATE_FILES }
}
