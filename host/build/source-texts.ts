import { realpathSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { readTextIfExists } from '../disk/regular-file'
import { onReplacing } from '../disk/replace-file'
import { readTextFile, stripByteOrderMark } from '../disk/text-file'

/** The sources as they were when a tool started. The positions that it reports count in these texts. */
export interface SourceTexts {
  /** Returns null if the text is unknown, because another program has changed or deleted the file since. */
  read(path: string): Promise<string | null>
  /** Call this when the texts are no longer needed. */
  release(): void
}

/** Keeps the old text of every file that this program replaces from now on. */
export function keepSourceTexts(): SourceTexts {
  const startedAt = Date.now()
  const replaced = new Map<string, string>()
  const release = onReplacing((path) => {
    const file = resolveLinks(path)
    if (!replaced.has(file)) replaced.set(file, stripByteOrderMark(readTextIfExists(path) ?? ''))
  })
  return {
    async read(path) {
      try {
        const text = replaced.get(resolveLinks(path))
        if (text !== undefined) return text
        return (await stat(path)).mtimeMs > startedAt ? null : await readTextFile(path)
      } catch {
        return null
      }
    },
    release,
  }
}

/** Models are often links into a repository, whose files are open under their own path. */
function resolveLinks(path: string): string {
  try {
    return realpathSync.native(path)
  } catch {
    return path // Some Windows drives can't resolve links, and have none.
  }
}
