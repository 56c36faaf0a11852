import { join } from 'node:path'
import { isStringArray } from '@tarn-forge/common/type-guards'
import { createStateFile } from '../disk/state-file'

/** Remembers which remotes the user has fetched from or pushed to, for each repository. */
export interface UsedRemotes {
  has(root: string, address: string): boolean
  add(root: string, addresses: string[]): Promise<void>
}

export function createUsedRemotes(dataFolder: string): UsedRemotes {
  const file = createStateFile(join(dataFolder, 'git-used-remotes.json'))
  // The address alone is not enough: another repository can have it too, with other settings.
  const keyOf = (root: string, address: string) => `${root} ${address}`

  function load(): string[] {
    const content = file.read()
    return content.kind === 'loaded' && isStringArray(content.value) ? content.value : []
  }

  return {
    has: (root, address) => load().includes(keyOf(root, address)),
    async add(root, addresses) {
      const known = load()
      const added = addresses.map((address) => keyOf(root, address)).filter((key) => !known.includes(key))
      if (added.length > 0) await file.write([...known, ...added])
    },
  }
}
