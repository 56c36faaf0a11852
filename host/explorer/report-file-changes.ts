import { basename, dirname, sep } from 'node:path'
import { relativeInside } from '../disk/inside'
import type { FolderChange, Renamed } from './channels'

/** Changes of files and folders on disk. All paths are absolute, and may be outside the browse root. */
export interface FileChanges {
  /** What was created or written. For a folder, anything inside may have changed. */
  changed?: string[]
  removed?: string[]
  /** When they were removed, if that is a while ago, as a `Date.now()` value. */
  removedAt?: number
  renamed?: Renamed
}

/**
 * Notifies every window, so that the explorer and the open documents follow the files. Without an argument, any file
 * may have changed. Updating the index is left to the caller.
 */
export type ReportFileChanges = (changes?: FileChanges) => void

export function createFileChangeReporter(
  browseRoot: () => string,
  broadcast: (change: FolderChange) => void,
): ReportFileChanges {
  return (changes) => {
    if (!changes) return broadcast({ parent: '' })
    const { changed = [], removed = [], renamed } = changes
    const root = browseRoot()
    const parentOf = (path: string) => relativeInside(root, dirname(path))?.replaceAll(sep, '/')

    if (renamed) broadcast({ parent: parentOf(renamed.from) ?? '', renamed })
    for (const path of removed) {
      const parent = parentOf(path)
      broadcast(parent === undefined ? { parent: '' } : { parent, removed: basename(path) })
    }
    for (const parent of new Set(changed.map((path) => parentOf(path) ?? ''))) broadcast({ parent })
  }
}
