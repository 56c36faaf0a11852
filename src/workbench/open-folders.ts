import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { followState } from './follow-state'

/** Passes on the paths of the metadata folder and the workspace folder, as far as they are open, and all changes. */
export function followOpenFolders(show: (folders: string[]) => void): void {
  followState(bridge.context.get, bridge.context.onChanged, ({ root, workspace }) =>
    show([root, workspace ?? ''].filter(Boolean)),
  ).catch(reportUnexpected)
}
