import { includesName, sameName } from '@tarn-forge/common/model-rules'
import { elementRefKey } from '@tarn-forge/common/project-rules'
import { contentReferences } from './content-references'
import { mergeProject } from './merge-project'
import { parseProject } from './parse-project'
import { renameStartupObject } from './rename-startup-object'

export interface RewrittenElement {
  axType: string
  name: string
  model: string
  /** Whether no other model has an element of this type and name. */
  isUnique: boolean
}

export interface RewrittenElementRefs {
  /** The text as passed in if the project doesn't refer to the element. Null if the text is not mergeable. */
  newText: string | null
  /** How many references to the element the project has. */
  references: number
  /** Whether Visual Studio's own reference to the element remains in the file. */
  hasContentReference: boolean
}

/**
 * Renames an element's references in a project file, or removes them if `newName` is null. The elements of a project
 * belong to its model. Its startup object can belong to another one.
 */
export function rewriteElementRefs(
  text: string,
  element: RewrittenElement,
  newName: string | null,
): RewrittenElementRefs {
  const key = elementRefKey(element)
  const data = parseProject(text)
  const isOfModel = sameName(data.model.trim() || element.model, element.model)
  const matches = isOfModel ? data.elements.filter((ref) => elementRefKey(ref) === key) : []
  if (newName === null) data.elements = data.elements.filter((ref) => !matches.includes(ref))
  else for (const ref of matches) ref.name = newName

  const merged = matches.length > 0 ? mergeProject(text, data) : text
  const renamesStartupObject = newName !== null && (isOfModel || element.isUnique)
  return {
    newText: merged !== null && renamesStartupObject ? renameStartupObject(merged, key, newName) : merged,
    references: matches.length,
    hasContentReference:
      isOfModel && includesName(contentReferences(text), `${element.axType}\\${element.name}`),
  }
}
