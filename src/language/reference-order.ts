import { ReferencesModel } from 'monaco-editor/editor/contrib/gotoSymbol/browser/referencesModel.js'
import type { languages } from 'monaco-editor/editor.js'

/** The position of each listed reference's file. */
const fileRanks = new WeakMap<languages.Location, number>()

/**
 * Makes Monaco list the files of these references in their given order, in which the user's own come first. It would
 * sort them by path.
 */
export function keepFileOrder(references: languages.Location[]): languages.Location[] {
  const ranks = new Map<string, number>()
  for (const reference of references) {
    const uri = reference.uri.toString()
    if (!ranks.has(uri)) ranks.set(uri, ranks.size)
    fileRanks.set(reference, ranks.get(uri)!)
  }
  return references
}

const compareByPath = ReferencesModel._compareReferences
ReferencesModel._compareReferences = (a, b) =>
  (fileRanks.get(a) ?? 0) - (fileRanks.get(b) ?? 0) || compareByPath(a, b)
