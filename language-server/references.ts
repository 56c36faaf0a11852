import { LineStarts } from '@tarn-forge/common/line-starts'
import { candidateFilesForSourceWord, findElements } from '@tarn-forge/metadata-index'
import type { Location } from 'vscode-languageserver/node'
import { wordPlaces } from './words'
import { locationOf, readIndexedFile, type WorkspaceIndex } from './workspace'

interface FoundReferences {
  locations: Location[]
  /** Whether there may be more. */
  truncated: boolean
}

const MAX_REFERENCES = 200
const MAX_CANDIDATE_FILES = 500

/**
 * Where the word stands in X++ code, and in the files of the elements that it names. Only files that the index
 * names are read, in the order of their paths.
 */
export function findReferencesIndexed(workspace: WorkspaceIndex, word: string): FoundReferences {
  const inSources = candidateFilesForSourceWord(workspace.index, word, MAX_CANDIDATE_FILES)
  const named = findElements(workspace.index, word).map((element) => element.file_path)
  const locations: Location[] = []
  for (const file of [...new Set([...inSources, ...named])].sort()) {
    const text = readIndexedFile(workspace, file)
    if (text === null) continue
    const lines = new LineStarts(text)
    for (const offset of wordPlaces(text, word)) {
      locations.push(locationOf(workspace, file, lines.positionAt(offset), word.length))
      if (locations.length === MAX_REFERENCES) return { locations, truncated: true }
    }
  }
  return { locations, truncated: inSources.length === MAX_CANDIDATE_FILES }
}
