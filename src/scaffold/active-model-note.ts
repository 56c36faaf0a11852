/*
 * Words the note that says which model generation writes into and which reference it requires,
 * naming the project if the model comes from it, with "?" for missing details.
 */
import type { ActiveModelAnchor } from '../../host/active-model/channels'

export function activeModelNote({
  activeModel,
  source,
  projectName,
  projectRelPath,
}: ActiveModelAnchor): string {
  const condition = `is refused unless ${activeModel} references the element's model.`
  if (source !== 'project')
    return `Writing into the active development model "${activeModel}" — generation ${condition}`
  const project = `"${projectName ?? '?'}" (${projectRelPath ?? '?'})`
  return `Writing into model "${activeModel}" — the model of the active project ${project}. Generation ${condition}`
}
