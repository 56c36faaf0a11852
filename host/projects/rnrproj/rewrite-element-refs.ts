import { includesName } from '@tarn-forge/common/model-rules'
import { elementRefKey } from '@tarn-forge/common/project-rules'
import { contentReferences } from './content-references'
import { mergeProject } from './merge-project'
import { parseProject } from './parse-project'
import { renameStartupObject } from './rename-startup-object'

interface RewrittenElementRefs {
  /** The text as passed in if the project doesn't refer to the element. Null if the text is not mergeable. */
  newText: string | null
  /** How many references to the element the project has. */
  references: number
  /** Whether Visual Studio's own reference to the element remains in the file. */
  hasContentReference: boolean
}

/** Renames an element's references in a project file, or removes them if `newName` is null. */
export function rewriteElementRefs(
  text: string,
  element: { axType: string; name: string },
  newName: string | null,
): RewrittenElementRefs {
  const key = elementRefKey(element)
  const data = parseProject(text)
  const matches = data.elements.filter((ref) => elementRefKey(ref) === key)
  if (newName === null) data.elements = data.elements.filter((ref) => !matches.includes(ref))
  else for (const ref of matches) ref.name = newName

  const merged = matches.length > 0 ? mergeProject(text, data) : text
  return {
    newText: merged === null || newName === null ? merged : renameStartupObject(merged, key, newName),
    references: matches.length,
    hasContentReference: includesName(contentReferences(text), `${element.axType}\\${element.name}`),
  }
}
