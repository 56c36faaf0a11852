import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Config, openConfig, openDefaultConfig, type Repository } from 'es-git'
import { canConvert, type LineEndConversion, setConversion } from './line-end-config'
import { commonDir, workTreePath } from './repository'

/** Enough to recognise how the working tree was checked out. They are spread over the whole index. */
const SAMPLE_SIZE = 40
const LINE_FEED = 10
const CARRIAGE_RETURN = 13

/** Makes libgit2 convert line ends as the git did that wrote the files. Returns whether to open the repository again. */
export function followLineEnds(repo: Repository): boolean {
  return canConvert() && setConversion(repo.path(), isConfigured(repo) ? undefined : guessConversion(repo))
}

/** Our own setting is in neither file, since it applies only to an open repository. */
function isConfigured(repo: Repository): boolean {
  const says = (config: Config) =>
    ['core.autocrlf', 'core.eol'].some((name) => config.findString(name) !== null)
  return says(openDefaultConfig()) || says(openConfig(join(commonDir(repo), 'config')))
}

/** Compares files that are stored with LF with those on disk. */
function guessConversion(repo: Repository): LineEndConversion | undefined {
  const index = repo.index()
  const step = Math.max(1, Math.floor(index.count() / SAMPLE_SIZE))
  const counts = { lf: 0, crlf: 0, mixed: 0 }
  const entries = index.entries()
  for (let next = entries.next(), position = 0; !next.done; next = entries.next(), position++) {
    if (position % step !== 0) continue
    const { id, path: bytes } = next.value
    const path = bytes.toString()
    // Attributes decide for their files.
    if (['text', 'eol', 'crlf'].some((name) => repo.getAttr(path, name) !== null)) continue
    const blob = repo.findObject(id)
    if (blob?.type() !== 'Blob' || lineEndsOf(Buffer.from(blob.peelToBlob().content())) !== 'lf') continue
    const onDisk = lineEndsOf(readIfFile(workTreePath(repo, path)))
    if (onDisk) counts[onDisk]++
  }
  if (counts.crlf === 0) return undefined
  return counts.crlf >= counts.lf ? 'true' : 'input'
}

function readIfFile(path: string): Buffer {
  try {
    return readFileSync(path)
  } catch {
    return Buffer.alloc(0)
  }
}

/** Returns undefined for binary content and for a text of one line. */
function lineEndsOf(content: Buffer): 'lf' | 'crlf' | 'mixed' | undefined {
  if (content.includes(0)) return undefined
  let crlf = 0
  let total = 0
  for (let at = content.indexOf(LINE_FEED); at >= 0; at = content.indexOf(LINE_FEED, at + 1)) {
    total++
    if (content[at - 1] === CARRIAGE_RETURN) crlf++
  }
  if (total === 0) return undefined
  if (crlf === 0) return 'lf'
  return crlf === total ? 'crlf' : 'mixed'
}
