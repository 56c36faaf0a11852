import { type IpcResult, messageOf, refuse } from '@tarn-forge/common/ipc-result'
import type { Declined } from '../../host/projects/channels'
import { bridge } from '../bridge'
import { showToast } from '../toast/toast'

/** Shows the outcome of a request as a toast, unless the user cancelled it. Returns whether it succeeded. */
export async function reportProjectResult(
  request: Promise<IpcResult | Declined>,
  successText: string,
): Promise<boolean> {
  const result = await request.catch((error): IpcResult => refuse(messageOf(error)))
  if (result.ok) showToast(result.warning ?? successText)
  else if (!result.canceled) showToast(result.reason, 'error')
  return result.ok
}

/** Returns the response, or shows `failureText` with the reason and returns undefined if the request is rejected. */
export async function guardedBridgeCall<T>(request: Promise<T>, failureText: string): Promise<T | undefined> {
  try {
    return await request
  } catch (error) {
    showToast(`${failureText}: ${messageOf(error)}`, 'error')
    return undefined
  }
}

/** Reports only a failure to start; the build service reports the progress. */
export async function runProjectBuild({ projects } = bridge.currentContext()): Promise<void> {
  const result = await guardedBridgeCall(projects.build(), 'could not start the project build')
  if (result && !result.ok && result.reason) showToast(result.reason, 'error')
}

/** Shows a file or folder of the workspace in the system's file manager. */
export async function revealInWorkspace(relPath: string): Promise<void> {
  const result = await guardedBridgeCall(bridge.fsops.reveal(relPath), 'reveal is unavailable')
  if (result && !result.ok) showToast(result.error ?? 'reveal failed', 'error')
}
