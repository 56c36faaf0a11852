import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { fileUriToPath } from '../editor/file-uri'
import { followState } from './follow-state'

/** Passes on the paths of the metadata folder and the workspace folder, as far as they are open, and all changes. */
export function followOpenFolders(show: (folders: string[]) => void): void {
  followState(bridge.context.get, bridge.context.onChanged, ({ root, workspace }) =>
    show([root, workspace ?? ''].filter(Boolean)),
  ).catch(reportUnexpected)
}

/**
 * Returns whether the URI names a file that doesn't belong to the open metadata folder, not even through a linked
 * package. It can belong to another customer, and the open folder can have an element of the same name.
 */
export async function isOutsideMetadata(uri: string): Promise<boolean> {
  const path = fileUriToPath(uri)
  return path !== null && (await bridge.git.metadataPath(path)) === null
}
