import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { followState } from './follow-state'

interface OpenFolders {
  /** Null while no workspace folder is open. */
  workspace: string | null
  /** Empty while there is no metadata folder. */
  metadata: string
}

/** Calls `show` once both folders are known, and whenever one of them changes. `paths` lists those that are open. */
export function followOpenFolders(show: (folders: OpenFolders, paths: string[]) => void): void {
  const known: Partial<OpenFolders> = {}
  function update(change: Partial<OpenFolders>) {
    if (Object.entries(change).every(([key, folder]) => known[key as keyof OpenFolders] === folder)) return
    Object.assign(known, change)
    const { workspace, metadata } = known
    if (workspace === undefined || metadata === undefined) return
    show(
      { workspace, metadata },
      [metadata, workspace ?? ''].filter((path) => path !== ''),
    )
  }
  followState(bridge.workspace.get, bridge.workspace.onChanged, ({ root }) =>
    update({ workspace: root }),
  ).catch(reportUnexpected)
  followState(bridge.status.get, bridge.status.onUpdate, ({ aot }) => update({ metadata: aot.root })).catch(
    reportUnexpected,
  )
}
