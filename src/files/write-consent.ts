import { canonicalFileUriKey } from '@tarn-forge/common/canonical-file-uri'
import { bridge } from '../bridge'
import { fileUriToPath } from '../editor/file-uri'
import { showToast } from '../toast/toast'

/**
 * Asks before the first save of a file that its publisher's updates overwrite. The answer Save counts until the file is
 * closed. Saves that the user didn't ask for leave such a file unsaved.
 */
export function createWriteConsent() {
  const allowed = new Set<string>()
  const reported = new Set<string>()

  return {
    /** Returns whether the file may be written. Without `mayAsk`, a refusal is reported once. */
    async mayWrite(uri: string, name: string, mayAsk: boolean): Promise<boolean> {
      const key = canonicalFileUriKey(uri)
      const path = fileUriToPath(uri)
      if (path === null || allowed.has(key)) return true
      const owner = await bridge.files.overwritingOwner(path)
      if (owner !== null && !mayAsk) {
        if (!reported.has(key))
          showToast(
            `${name} is not saved: it belongs to ${owner}, whose updates overwrite it. Save it yourself to keep the changes`,
            'error',
          )
        reported.add(key)
        return false
      }
      if (owner !== null) {
        const pressed = await bridge.files.confirm({
          message: `Do you want to change ${name}, which belongs to ${owner}?`,
          detail: 'Updates overwrite what is written into it, and no repository keeps the changes.',
          buttons: ['Save', 'Cancel'],
        })
        if (pressed !== 0) return false
      }
      allowed.add(key)
      return true
    },

    /** Call this when the file is closed. */
    forget(uri: string) {
      const key = canonicalFileUriKey(uri)
      allowed.delete(key)
      reported.delete(key)
    },
  }
}
