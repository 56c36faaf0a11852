/*
 * Runs the flow that extends a table in the active project, from the explorer's context menu to
 * the references, project elements and editor models it leaves behind. The table's index row is
 * passed along: it locates the tree row first and is later handed to the flow itself. A scratch
 * model and project are created in between, because the flow needs an active project to work in.
 * All steps fill one record, so a failure returns its message with the fields set until then.
 */
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import type { Probe } from '../probe-types'
import type { ExtensionFlowRecord, ProjectProbes } from '../records/projects'
import { byId, hook, queryAll, settle, sleep } from './page-access'
import {
  deleteProjectAndCloseWorkspace,
  gather,
  namesInProjectFolder,
  readContextMenu,
  textOf,
} from './project-access'

const PROJECT = 'ExtFlow'
const TABLE = 'SalesTable'
const CARD_TEXT_LENGTH = 220

export const extensionFlowProbe: Probe<ProjectProbes['extensionFlowProbe']> = (
  workspaceFolder,
  scratchModel,
) =>
  gather<ExtensionFlowRecord>(async (record) => {
    const { aot, activeModel } = window.tarnForge
    const { elements } = await aot.elements({ search: TABLE, type: 'AxTable', limit: 10 })
    // Only an exact name will do, whatever else the search returns among its ten rows.
    const table = elements.find(({ name }) => name === TABLE)
    if (!table) throw new Error(`${TABLE} fixture element missing`)
    record.elementPath = table.file_path
    record.elementModel = table.model

    record.menuItems = await readContextMenu(await revealInExplorer(table), 'aot-context-menu', 90, 800)
    record.rowPresent = record.menuItems.some((text) => text.startsWith('Create Extension in Project'))

    await createScratchProject(workspaceFolder, scratchModel)
    record.anchor = await activeModel.get()
    // Stops here unless the new project determines the active model, since that model is what the
    // flow below receives.
    if (record.anchor.source !== 'project' || record.anchor.activeModel !== scratchModel)
      throw new Error('project anchor did not engage')

    // This is the menu item's action. It is called directly because the explorer may now show the workspace's files.
    const flow = hook().createExtensionInActiveProject(table, { activeModel: record.anchor.activeModel })
    const card = await settle(1500, () => byId('modelref-card'))
    record.cardShown = card !== null
    if (!card) throw new Error('suggestion card did not appear')
    record.cardText = textOf(card).slice(0, CARD_TEXT_LENGTH)
    const accept = byId('modelref-card-accept')
    if (!accept) throw new Error('suggestion card cannot be accepted')
    accept.click()
    // The flow is awaited only now, because the card it raises has to be accepted in between.
    // Awaiting it at the call would leave nobody to click.
    await flow

    Object.assign(record, await readOutcome(scratchModel))
    await deleteProjectAndCloseWorkspace(PROJECT)
  })

/** Expands the explorer's nodes down to the element and returns its row. */
async function revealInExplorer({ name, type, model }: IndexElementRow): Promise<Element> {
  // Each level is looked up only after its parent has been opened, and the lookup is repeated for
  // up to ten seconds, so branches that fill in late are still found.
  const findModelNode = () => findBranch('#aot-tree > details', document, (label) => label === model)
  const modelNode = await settle(0, findModelNode)
  if (!modelNode) throw new Error(`model node not in tree: ${model}`)
  modelNode.open = true

  const typeNode = await settle(400, () =>
    findBranch('details', modelNode, (label) => label.startsWith(type)),
  )
  if (!typeNode) throw new Error(`${type} type node not in tree`)
  typeNode.open = true

  const row = await settle(1500, () => queryAll('li', typeNode).find((item) => textOf(item).includes(name)))
  if (!row) throw new Error(`${name} row not rendered in the tree`)
  // An item that can be expanded is represented by its summary; a plain item is the row itself.
  return row.querySelector('summary') ?? row
}

/**
 * Compares the summaries' trimmed texts and returns the details element around the first match.
 * Without a match the result is undefined, which makes the callers' polling continue.
 */
function findBranch(selector: string, within: ParentNode, matches: (label: string) => boolean) {
  const summary = queryAll(`${selector} > summary`, within).find((row) => matches(textOf(row)))
  return summary?.closest('details')
}

/** The new model references nothing, so extending any element in it requires a reference. */
async function createScratchProject(workspaceFolder: string, model: string) {
  const { models, projects, workspace } = window.tarnForge
  const createdModel = await models.create({ name: model, publisher: 'Contoso' })
  if (!createdModel.ok) throw new Error(`models.create failed: ${createdModel.reason}`)
  // The project is created without naming a folder, so the workspace is set first and given a
  // moment to take effect.
  await workspace.set(workspaceFolder)
  await sleep(600)
  const createdProject = await projects.create({ name: PROJECT, model })
  if (!createdProject.ok) throw new Error(`projects.create failed: ${createdProject.reason}`)
  await sleep(900)
}

/**
 * Waits until the project lists an extension and an open model's URI contains both the extension's
 * name and the scratch model's. Running out of time is not an error: the lists are then returned
 * as they are, possibly empty.
 */
async function readOutcome(scratchModel: string) {
  const projectElements = () => namesInProjectFolder('Extensions')
  const openUris = () =>
    hook()
      .editorApi.editor.getModels()
      .map(({ uri }) => uri.toString())
      .filter((uri) => uri.includes(`${TABLE}.Extension`))
  // The descriptor is written, the new file is indexed, and adding it to the project is retried.
  await settle(
    9000,
    async () => (await projectElements()).length > 0 && openUris().some((uri) => uri.includes(scratchModel)),
  )
  const { models } = await window.tarnForge.models.list()
  return {
    refsAfter: models.find(({ name }) => name === scratchModel)?.moduleReferences ?? '(scratch model gone)',
    projectElements: await projectElements(),
    openUris: openUris(),
  } satisfies Partial<ExtensionFlowRecord>
}
