import { messageOf } from '@tarn-forge/common/ipc-result'
import { showToast } from './toast'

/** Shows an error toast if `opening` fails; for callers that do not await it. */
export function reportOpenFailure(name: string, opening: Promise<unknown>): void {
  opening.catch((error) => {
    const reason = messageOf(error)
    showToast(reason.startsWith(name) ? reason : `could not open ${name}: ${reason}`, 'error')
  })
}
