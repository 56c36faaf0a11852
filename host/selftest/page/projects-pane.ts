/*
 * Builds a small project, reads how the projects view displays it, and generates a class extension
 * into it through the scaffold dialog. The model and class name chosen during creation are passed
 * on to the dialog at the end. Each stage adds its findings to one record, so an exception in a
 * later stage does not lose them. The project is deleted last, since every stage before works on
 * it as the active project.
 */
import { dispatch } from '../../../src/dom/page-events'
import type { Probe } from '../probe-types'
import type { ProjectProbes, ProjectsPaneRecord } from '../records/projects'
import { byId, fill, queryAll, settle, sleep } from './page-access'
import {
  deleteProjectAndCloseWorkspace,
  gather,
  namesInProjectFolder,
  readContextMenu,
  textOf,
} from './project-access'
import { cancelDialog } from './workbench-access'

const PROJECT = 'PaneTest'
const PREFERRED_MODEL = 'ApplicationSuite'
const EXTENSION_NAME = 'PaneHook_Extension'
const EXTENSION_FOLDER = 'SelfTest'

export const projectsPaneProbe: Probe<ProjectProbes['projectsPaneProbe']> = (workspaceFolder) =>
  gather<ProjectsPaneRecord>(async (record) => {
    const { model, className } = await createProject(workspaceFolder)
    const view = await settle(1000, () => byId('projects-view'))
    if (!view) throw new Error('projects view missing')
    Object.assign(record, await readRows(view))
    Object.assign(record, await regroupByType(view))
    record.hookElement = await generateIntoProject(model, className)
    record.hookAdded = record.hookElement.includes(EXTENSION_NAME)
    await deleteProjectAndCloseWorkspace(PROJECT)
  })

/** Creates a project with a class at its root and a table in a folder. */
async function createProject(workspaceFolder: string) {
  const { aot, projects, workspace } = window.tarnForge
  await workspace.set(workspaceFolder)
  await sleep(800)
  const { models } = await projects.listModels()
  // The preferred model is used if it is listed, otherwise the first one; an empty list gives
  // undefined and ends the probe.
  const model = models.includes(PREFERRED_MODEL) ? PREFERRED_MODEL : models[0]
  if (!model) throw new Error('no models available')
  const created = await projects.create({ name: PROJECT, model })
  if (!created.ok) throw new Error(`create failed: ${created.reason}`)
  await sleep(800)

  // Takes the first hit, which need not equal the search text. The name found is therefore what
  // gets added to the project and later extended.
  const findName = async (type: string, search: string) =>
    (await aot.elements({ model, type, search, limit: 5 })).elements[0]?.name
  const className = await findName('AxClass', 'SalesFormLetter')
  const tableName = await findName('AxTable', 'SalesTable')
  if (!className || !tableName) throw new Error('fixture elements missing')
  await projects.addElement({ name: className, axType: 'AxClass' })
  // This folder provides the folder row whose presence and menu readRows records.
  await projects.addElement({ name: tableName, axType: 'AxTable', folder: 'Data' })
  return { model, className }
}

async function readRows(view: HTMLElement) {
  const iconKeys = () =>
    queryAll('.projects-element [data-ax-icon]', view).map((icon) => icon.dataset.axIcon ?? '')
  const readMenu = (row: Element | null) =>
    row ? readContextMenu(row, 'projects-context-menu', 60, 200) : []
  // Two elements were added, so two icons are expected. If they do not appear in time, the rows
  // are read anyway and the icon flags show what is missing.
  await settle(0, () => iconKeys().length >= 2)
  const icons = iconKeys()
  const folderRow = () => view.querySelector('.projects-folder > summary')
  // The properties are evaluated in order, so the element's menu has been closed again before the
  // folder's is opened.
  return {
    icons,
    classIcon: icons.includes('class'),
    tableIcon: icons.includes('table'),
    aiNode: view.querySelector('.projects-ai') !== null,
    groupingModes: queryAll('.projects-grouping-btn', view).map((button) => button.dataset.mode ?? ''),
    menuItems: await readMenu(view.querySelector('.projects-element')),
    folderNode: folderRow() !== null,
    folderMenuItems: await readMenu(folderRow()),
  } satisfies Partial<ProjectsPaneRecord>
}

/** Leaves the view grouped by folder again. */
async function regroupByType(view: HTMLElement) {
  const groupBy = (mode: string) =>
    view.querySelector<HTMLElement>(`.projects-grouping-btn[data-mode="${mode}"]`)?.click()
  const storedGrouping = async () => {
    // The empty object carries no new values, so the call serves to read the stored state.
    const result = await window.tarnForge.projects.uiState({})
    return result.ok ? result.state.grouping : '(uiState failed)'
  }
  groupBy('type')
  // The click does not report when the choice has been stored, so the stored value is polled. Both
  // the groups and that value must be read before the view is switched back.
  await settle(400, async () => (await storedGrouping()) === 'type')
  const typeGroups = queryAll('.projects-tree .projects-folder > summary', view).map(textOf)
  const persistedGrouping = await storedGrouping()
  groupBy('folder')
  await sleep(200)
  return { typeGroups, persistedGrouping } satisfies Partial<ProjectsPaneRecord>
}

/** Generates a class extension through the scaffold dialog, and returns the names in its project folder. */
async function generateIntoProject(model: string, className: string) {
  dispatch('xpp:new-object', { kind: 'classExtension', prefill: { model, folder: EXTENSION_FOLDER } })
  const target = await settle(600, () => byId<HTMLInputElement>('scaffold-target'))
  // The name field gets no wait of its own, as it is expected to be there once the target field
  // is.
  const name = byId<HTMLInputElement>('scaffold-ext-name')
  if (!target || !name) throw new Error('scaffold dialog missing')
  fill(target, className)
  fill(name, EXTENSION_NAME)
  byId('scaffold-ok')?.click()
  await settle(10_000, async () => (await namesInProjectFolder(EXTENSION_FOLDER)).includes(EXTENSION_NAME))
  // Reached after a timeout as well: a dialog that is still open is cancelled, and the names are
  // read afresh, so a failed generation shows up as a list without the extension.
  cancelDialog()
  return namesInProjectFolder(EXTENSION_FOLDER)
}
