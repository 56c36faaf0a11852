import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Config, openConfig, openDefaultConfig, type Repository, type Tree } from 'es-git'
import { canConvert, conversionOf, type LineEndConversion, setConversion } from './line-end-config'
import { commonDir, entryFinder, headCommit, workTreePath } from './repository'
import type { StatusRow } from './status-lists'

/** Enough to recognise how the working tree was checked out. */
const SAMPLE_SIZE = 40
const LINE_FEED = 10
const CARRIAGE_RETURN = 13

/** By git directory: changed files, for which the conversion matters most. */
const changedPaths = new Map<string, string[]>()

/** Takes changed files into account from now on. Returns whether to open the repository again, because it matters. */
export function noteChanges(repo: Repository, rows: StatusRow[]): boolean {
  if (!canConvert()) return false
  const changed = rows.filter(({ inHead, workTree }) => inHead && workTree === 'changed')
  changedPaths.set(
    repo.path(),
    changed.slice(0, SAMPLE_SIZE).map(({ path }) => path),
  )
  return followLineEnds(repo)
}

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
  const tree = headCommit(repo)?.tree()
  if (!tree) return undefined
  const paths = new Set([...(changedPaths.get(repo.path()) ?? []), ...sampleFiles(repo, tree, SAMPLE_SIZE)])
  const findEntry = entryFinder(repo, tree)
  const counts = { lf: 0, crlf: 0, mixed: 0 }
  for (const path of paths) {
    // Attributes decide for their files.
    if (['text', 'eol', 'crlf'].some((name) => repo.getAttr(path, name) !== null)) continue
    const stored = findEntry(path)?.toObject(repo)
    if (stored?.type() !== 'Blob' || lineEndsOf(Buffer.from(stored.peelToBlob().content())) !== 'lf') continue
    const onDisk = lineEndsOf(readIfFile(workTreePath(repo, path)))
    if (onDisk) counts[onDisk]++
  }
  if (counts.crlf > 0) return counts.crlf >= counts.lf ? 'true' : 'input'
  // A single file with CRLF may have been found earlier. It no longer counts as changed.
  const earlier = conversionOf(repo.path())
  return earlier && counts.lf > 0 ? 'input' : earlier
}

/** Yields about `count` files from all over the tree. */
function* sampleFiles(repo: Repository, tree: Tree, count: number, folder = ''): Generator<string> {
  const length = Number(tree.len())
  const picked = Math.min(length, count)
  for (let position = 0; position < picked; position++) {
    const entry = tree.get(Math.floor((position * length) / picked))!
    const path = folder + entry.name()
    if (entry.type() === 'Blob') yield path
    else if (entry.type() === 'Tree')
      yield* sampleFiles(repo, repo.getTree(entry.id()), Math.ceil(count / picked), `${path}/`)
  }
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
