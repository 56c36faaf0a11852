import { listen } from '../dom/listen'
import { readStored, writeStored } from '../dom/local-storage'

const KEY_PREFIX = 'tarn-forge.scm.message:'

/**
 * The commit message that is being written for each repository, by its top folder. It survives a restart. `onChange` is
 * called for changes in other windows.
 */
export function createCommitDrafts(onChange: (root: string) => void) {
  const drafts = new Map<string, string>()
  listen(window, 'storage', ({ key, newValue }) => {
    if (!key?.startsWith(KEY_PREFIX)) return
    const root = key.slice(KEY_PREFIX.length)
    drafts.set(root, newValue ?? '')
    onChange(root)
  })

  return {
    get: (root: string) => drafts.get(root) ?? readStored(KEY_PREFIX + root) ?? '',

    set(root: string, text: string) {
      drafts.set(root, text)
      writeStored(KEY_PREFIX + root, text || null)
    },
  }
}
