/*
 * Builds the element menu's rows that change projects: one creates an extension, the others add
 * the element to a project. They are made from state that the caller has already fetched, and the
 * host is asked to change something only when a row is run. Where an action isn't possible, a
 * disabled row can take its place and give the reason.
 */
import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { plainType } from '@tarn-forge/common/plain-type'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import type { ActiveModelAnchor } from '../../host/active-model/channels'
import type { ContextBridge } from '../../host/bridge/channels'
import type { ProjectSummary, ProjectsState } from '../../host/projects/channels'
import { createExtensionInActiveProject } from '../scaffold/create-extension'
import { showToast } from '../toast/toast'
import type { MenuRow } from '../widgets/context-menu'
import { typeLabel } from './type-label'

/** Limits the project items so that they don't crowd out the rest of the menu. */
const MAX_MENU_PROJECTS = 8
/** Visual Studio keeps the model in a property of its own. */
const WITHOUT_MODEL = 'the project file has no XppModel property'
const EXTENSIBLE_TYPES = ['AxClass', 'AxTable']

export function createExtensionRow(
  element: IndexElementRow,
  { source, activeModel, projectName }: ActiveModelAnchor,
  activeProject: Pick<ProjectSummary, 'name' | 'model'> | null,
): MenuRow {
  const { type } = element
  // A model from any other source counts as none, because the extension has to be added to a
  // project.
  const model = source === 'project' ? activeModel : null
  // Without a project name or a model this would read "null", so the rows below use it only where
  // `model` is set.
  const project = `"${projectName ?? model}"`
  const label = 'Create Extension in Project'

  // The type comes first, because choosing another project wouldn't help: an `AxForm` is refused
  // in any of them.
  if (!EXTENSIBLE_TYPES.includes(type))
    return {
      label: model ? `${label} ${project}` : label,
      enabled: false,
      tooltip: `extensions of type ${typeLabel(type).word} can't be created here`,
    }
  // Has to come before the check of `model`, whose text would say that no project is active.
  if (activeProject && !activeProject.model)
    return { label: `${label} "${activeProject.name}" (${WITHOUT_MODEL})`, enabled: false }
  if (!model)
    return {
      label: `${label} (no active project — create/select one in the Projects view)`,
      enabled: false,
      tooltip:
        'the row enables while a project is active — the extension is generated into the project model',
    }
  return {
    label: `${label} ${project}`,
    tooltip:
      `generates an empty ${typeLabel(type).word} extension into model ${model}, adds it to project ` +
      `${project} and opens it — a missing model reference is offered as a one-click fix first`,
    run: () => void createExtensionInActiveProject(element, { activeModel: model }).catch(reportUnexpected),
  }
}

export function addToProjectRows(
  context: ContextBridge,
  element: IndexElementRow,
  state: ProjectsState,
): MenuRow[] {
  if (state.workspaceRoot === null) return []
  if (state.projects.length === 0)
    return [{ label: 'Add to Project (no projects — create one in the Projects view)', enabled: false }]

  // Without an active project the right side is undefined, which equals no path.
  const isActive = ({ relPath }: ProjectSummary) => relPath === state.active?.relPath
  // The active project sorts first, so the limit can't cut it off and the search for it below
  // finds it. The limit counts projects before the model filter, and each project left gives two
  // rows, so there are at most 16.
  const offered = state.projects
    .toSorted((a, b) => Number(isActive(b)) - Number(isActive(a)) || a.name.localeCompare(b.name))
    .slice(0, MAX_MENU_PROJECTS)
  const rows = offered
    .filter(({ model }) => model.toLowerCase() === element.model.toLowerCase())
    .flatMap((project) => {
      const name = isActive(project) ? `${project.name} (active)` : project.name
      const folder = plainType(element.type)
      return [
        { label: `Add to ${name}`, run: () => addElement(context, element, project) },
        {
          label: `Add to ${name} ▸ ${folder} folder`,
          run: () => addElement(context, element, project, folder),
        },
      ]
    })
  // Rows for any matching project are enough, even if the active one has another model. If none
  // match, the active project's row says why; without an active project there is nothing to
  // explain.
  const active = offered.find(isActive)
  if (rows.length > 0 || !active) return rows
  const reason = active.model
    ? `${element.model} is not the project model (${active.model}); a project holds one model`
    : WITHOUT_MODEL
  return [{ label: `Add to ${active.name} — ${reason}`, enabled: false }]
}

async function addElement(
  { projects }: ContextBridge,
  { name, type }: IndexElementRow,
  { relPath }: ProjectSummary,
  folder?: string,
) {
  // A rejected call becomes a refusal, so both kinds of failure end in the same error toast. The
  // folder is left out of the request when none was chosen.
  const result = await projects
    .addElement({ relPath, name, axType: type, ...(folder && { folder }) })
    .catch((error) => refuse(messageOf(error)))
  if (!result.ok) showToast(result.reason ?? `${name} was not added`, 'error')
  else showToast(result.already ? `${name} is already in the project` : `${name} added to the project`)
}
