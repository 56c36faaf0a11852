import { messageOf } from '@tarn-forge/common/ipc-result'
import { showToast } from './toast'

/** Writes to the clipboard, and shows an error toast if that fails. */
export function copyText(text: string): void {
  navigator.clipboard.writeText(text).catch((error) => showToast(`copy failed: ${messageOf(error)}`, 'error'))
}
