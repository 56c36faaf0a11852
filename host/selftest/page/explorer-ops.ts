/*
 * Performs folder and file operations through the page's bridge and checks after each whether the
 * explorer tree follows. The workspace is set to the AOT root first and cleared last, which should
 * switch the tree's root row on and off. Results go into one shared record, so an exception ends
 * the run but still returns the steps finished by then.
 */
import type { Probe } from '../probe-types'
import type { ExplorerOpsProbes, ExplorerOpsRecord } from '../records/explorer-ops'
import { queryAll, waitFor } from './page-access'

const NOTE = 'selftest-note.xpp'
const RENAMED_NOTE = 'renamed-note.xpp'
const TREE_TIMEOUT_MS = 5000
/** How long a deleted file's row must stay away. */
const ABSENCE_MS = 3000

export const explorerOps: Probe<ExplorerOpsProbes['explorerOps']> = async (folderName, escapeName) => {
  const { aot, workspace, fsops } = window.tarnForge
  const steps: ExplorerOpsRecord['steps'] = {}
  const folderNode = () =>
    queryAll<HTMLDetailsElement>('#aot-tree details').find(({ dataset }) => dataset.rel === folderName)
  try {
    await workspace.set(await aot.root())
    steps.workspaceMode = await becomesTrue(hasRootRow)

    steps.mkdir = (await fsops.createFolder('', folderName)).ok
    steps.treeHasFolder = await becomesTrue(folderNode)

    steps.newFile = (await fsops.createFile(folderName, NOTE)).ok
    const folder = folderNode()
    // The click toggles the folder, so one that is already open must be left alone or its rows
    // would be hidden.
    if (folder && !folder.open) folder.querySelector('summary')?.click()
    steps.treeHasFile = await becomesTrue(() => hasRow(NOTE))

    steps.rename = (await fsops.rename(`${folderName}/${NOTE}`, RENAMED_NOTE)).ok
    steps.treeHasRenamed = await becomesTrue(() => hasRow(RENAMED_NOTE))

    steps.delete = (await fsops.remove(`${folderName}/${RENAMED_NOTE}`, true)).ok
    // The result is inverted: the wait has to run out. One sighting of the row within the 3000 ms
    // makes this step false.
    steps.treeDroppedFile = !(await becomesTrue(() => hasRow(RENAMED_NOTE), ABSENCE_MS))
    await fsops.remove(folderName, true)

    steps.escapeRefused = !(await fsops.createFile('..', escapeName)).ok
    steps.reservedRefused = !(await fsops.createFile('', 'CON')).ok

    await workspace.clear()
    steps.aotModeRestored = await becomesTrue(() => !hasRootRow())
    return { steps, detail: '' }
  } catch (error) {
    return { steps, detail: String(error) }
  }
}

async function becomesTrue(condition: () => unknown, timeoutMs = TREE_TIMEOUT_MS): Promise<boolean> {
  return (await waitFor(condition, timeoutMs)) !== null
}

const hasRootRow = () => queryAll('#aot-tree .explorer-ops-root').length > 0

const hasRow = (text: string) => queryAll('#aot-tree .row').some((row) => row.textContent === text)
