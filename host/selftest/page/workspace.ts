import type { WorkspaceInfo } from '../../workspace/channels'
import type { Probe } from '../probe-types'
import type { WorkspaceProbes } from '../records/workspace'
import { sleep } from './page-access'

/** The push arrives before the response, so this only gives the page time to update its title. */
const SETTLE_MS = 400

export const workspaceSet: Probe<WorkspaceProbes['workspaceSet']> = (folder) =>
  recordingChanges(async () => {
    const { workspace } = window.tarnForge
    const titleBefore = document.title
    const change = await workspace.set(folder)
    await sleep(SETTLE_MS)
    return {
      titleBefore,
      setInfo: change.ok ? change.info : null,
      titleAfterSet: document.title,
      getInfo: await workspace.get(),
      recents: await workspace.listRecent(),
    }
  })

export const workspaceClear: Probe<WorkspaceProbes['workspaceClear']> = async () => {
  const { workspace } = window.tarnForge
  const record = await recordingChanges(async () => {
    await workspace.clear()
    await sleep(SETTLE_MS)
    return { titleAfterClear: document.title, getInfo: await workspace.get() }
  })
  await workspace.clearRecent()
  return record
}

/** Adds the workspace changes that the host pushed during `act` to its record. */
async function recordingChanges<Fields>(act: () => Promise<Fields>) {
  const events: WorkspaceInfo[] = []
  const unsubscribe = window.tarnForge.workspace.onChanged((info) => events.push(info))
  try {
    return { ...(await act()), events }
  } finally {
    unsubscribe()
  }
}
