import { messageOf } from '@tarn-forge/common/ipc-result'
import { showToast } from './toast'

/** For those who don't wait until the file is open: says so when it can't be opened. */
export function openOrTell(name: string, opening: Promise<unknown>): void {
  opening.catch((error) => {
    const reason = messageOf(error)
    showToast(reason.startsWith(name) ? reason : `could not open ${name}: ${reason}`, 'error')
  })
}
