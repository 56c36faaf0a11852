import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { Repository, Status, Tree } from 'es-git'
import { refreshIndex } from './index-refresh'
import { ownRepository } from './interrupted-change'
import {
  commonDir,
  headCommit,
  isIntentToAdd,
  statInWorkTree,
  withoutReturns,
  workTreeEncoding,
  workTreePath,
} from './repository'
import { isSkipped } from './sparse-checkout'
import type { StatusRow } from './status-lists'

/** A scan this many times slower than the fastest one was probably hashing files with new timestamps. */
const SLOW_SCAN_FACTOR = 2

/** By git directory. */
const fastestScanMs = new Map<string, number>()

/** The last refresh of the index after a slow scan. A status that doesn't wait for it would hash the same files again. */
let refreshed = Promise.resolve()

/** Above this number of paths, a scan of all files takes less time than a query for each path. */
const MAX_SINGLE_QUERIES = 50

/** Git takes a file for binary if it has a zero byte in this part. */
const BINARY_TEST_LENGTH = 8000

/** Returns a row for every changed path; unchanged and ignored paths have none. */
export function readRows(repo: Repository): StatusRow[] {
  const statuses = repo.statuses()
  return toRows(
    repo,
    Array.from({ length: Number(statuses.len()) }, (_, position) => {
      const entry = statuses.get(position)!
      return [entry.path(), entry.status()]
    }),
  )
}

/** Returns at least the rows of these paths, and also those of unchanged ones. */
export function readRowsOf(repo: Repository, paths: string[]): StatusRow[] {
  if (paths.length > MAX_SINGLE_QUERIES) return readRows(repo)
  const entries: [string, Status][] = []
  for (const path of new Set(paths)) {
    const flags = repo.findStatusFile(path)
    // Only the scan finds folders.
    if (!flags) return readRows(repo)
    entries.push([path, flags])
  }
  return toRows(repo, entries)
}

function toRows(repo: Repository, entries: [string, Status][]): StatusRow[] {
  const rows: StatusRow[] = []
  const index = repo.index()
  // libgit2 also lists the folder of a submodule as untracked while the submodule has a conflict.
  const conflicts = new Set(entries.flatMap(([path, flags]) => (flags.conflicted ? `${path}/` : [])))
  for (const [path, flags] of entries) {
    if (flags.ignored && !flags.indexDeleted) continue
    if (conflicts.has(path)) continue
    const row = toRow(repo, path, flags)
    if (flags.wtDeleted && isSkipped(index, row.path)) {
      if (row.index === 'as-head') continue
      Object.assign(row, { workTree: 'changed', index: 'as-work-tree', isSparse: true })
    }
    if (flags.indexNew && isIntentToAdd(index, row.path))
      Object.assign(row, { index: 'absent', isUntracked: !flags.wtDeleted })
    rows.push(row)
  }
  compareWithHead(repo, rows)
  return rows
}

/**
 * Like `readRows`, and keeps the timestamps in the index current. A file whose timestamp changed but not its content
 * is otherwise hashed by every scan. Updating them costs a second scan, so it is done only when it is likely to help.
 */
export async function readRowsAndRefreshIndex(repo: Repository): Promise<StatusRow[]> {
  await refreshed
  const fastest = fastestScanMs.get(repo.path())
  if (fastest === undefined) await refreshTimestamps(repo)
  const start = performance.now()
  const rows = readRows(repo)
  const duration = performance.now() - start
  const wasSlow = fastest !== undefined && duration > fastest * SLOW_SCAN_FACTOR
  // If refreshing doesn't help, the repository has grown; raising the reference stops the attempts.
  const reference = wasSlow ? fastest * SLOW_SCAN_FACTOR : Math.min(duration, fastest ?? duration)
  fastestScanMs.set(repo.path(), reference)
  // The response doesn't wait for it.
  if (wasSlow) {
    refreshed = setImmediate()
      .then(() => refreshTimestamps(repo))
      .catch(reportUnexpected)
  }
  return rows
}

function refreshTimestamps(repo: Repository): Promise<void> {
  return refreshIndex(
    repo,
    (copy) => copy.diffIndexToWorkdir(undefined, { updateIndex: true }),
    (replace) => ownRepository(repo, replace),
  )
}

function toRow(repo: Repository, path: string, flags: Status): StatusRow {
  if (flags.conflicted) return conflictRow(repo, path)
  if (flags.indexDeleted || flags.wtNew) {
    const inHead = flags.indexDeleted
    return { path, inHead, workTree: 'changed', index: 'absent', isUntracked: flags.wtNew }
  }

  const isStaged = flags.indexNew || flags.indexModified || flags.indexTypechange
  const differsFromIndex = flags.wtModified || flags.wtTypechange || flags.wtDeleted
  const stagedIndex = differsFromIndex ? 'distinct' : 'as-work-tree'
  return {
    path,
    inHead: !flags.indexNew,
    workTree: flags.wtDeleted ? 'absent' : 'changed',
    index: isStaged ? stagedIndex : 'as-head',
  }
}

function conflictRow(repo: Repository, path: string): StatusRow {
  const index = repo.index()
  const [old, ours, theirs] = (['Ancestor', 'Ours', 'Theirs'] as const).map((stage) =>
    index.getByPath(path, stage),
  )
  let deletedBy: StatusRow['deletedBy']
  if (old && !(ours && theirs)) deletedBy = ours ? 'them' : theirs ? 'us' : 'both'
  const stats = statInWorkTree(repo, path)
  return {
    path,
    inHead: !!ours,
    workTree: stats ? 'changed' : 'absent',
    index: 'unmerged',
    deletedBy,
    isNotMerged: !!ours && !!theirs && stats?.isFile() && isLeftAsStored(repo, path, ours.id),
  }
}

/** Whether git merges no such file, and the one on disk is still the stored version. */
function isLeftAsStored(repo: Repository, path: string, id: string): boolean {
  const content = readFileSync(workTreePath(repo, path))
  const driver = repo.getAttr(path, 'merge')
  const isMergeable =
    !content.subarray(0, BINARY_TEST_LENGTH).includes(0) && driver !== false && driver !== 'binary'
  const stored = isMergeable ? null : repo.findObject(id)
  return (
    stored?.type() === 'Blob' && withoutReturns(content).equals(withoutReturns(stored.peelToBlob().content()))
  )
}

/**
 * Corrects `workTree` where the flags can't tell: they compare a file only with the index, and take a different size
 * for a change even if only the line endings differ.
 */
function compareWithHead(repo: Repository, rows: StatusRow[]) {
  const uncertain = rows.filter(
    ({ inHead, workTree, index }) =>
      inHead && workTree === 'changed' && index !== 'as-work-tree' && index !== 'unmerged',
  )
  if (uncertain.length === 0) return
  const head = headCommit(repo)?.tree()
  const deltas = repo
    .diffTreeToWorkdir(head, {
      pathspecs: uncertain.map(({ path }) => path),
      disablePathspecMatch: true,
      includeTypechange: true,
    })
    .deltas()
  const differences = new Map<string | null, StatusRow['workTree']>()
  for (let next = deltas.next(); !next.done; next = deltas.next())
    differences.set(next.value.oldFile().path(), next.value.status() === 'Deleted' ? 'absent' : 'changed')
  // Looking up an attribute of thousands of files takes long, and few repositories use Git LFS.
  const usesLfs = existsSync(join(commonDir(repo), 'lfs'))
  for (const row of uncertain) {
    row.workTree = differences.get(row.path) ?? 'as-head'
    if (row.workTree === 'changed' && isConvertedHead(repo, head, row.path, usesLfs)) row.workTree = 'as-head'
  }
}

/**
 * Whether the file is as in HEAD, where it has another encoding or is a pointer of Git LFS. libgit2 converts neither, so
 * it reports such a file as changed whenever its timestamp is new.
 */
function isConvertedHead(repo: Repository, head: Tree | undefined, path: string, usesLfs: boolean): boolean {
  const encoding = workTreeEncoding(repo, path)
  if (!encoding && !(usesLfs && repo.getAttr(path, 'filter') === 'lfs')) return false
  const blob = head?.getPath(path)?.toObject(repo)
  if (blob?.type() !== 'Blob') return false
  const stored = new TextDecoder().decode(blob.peelToBlob().content())
  // Files in Git LFS can be too large to read each time.
  if (!encoding && !stored.includes(`\nsize ${statInWorkTree(repo, path)?.size}\n`)) return false
  try {
    const bytes = readFileSync(workTreePath(repo, path))
    if (!encoding)
      return stored.includes(`\noid sha256:${createHash('sha256').update(bytes).digest('hex')}\n`)
    const isBigEndian = /^utf-?16$/i.test(encoding) && bytes[0] === 0xfe && bytes[1] === 0xff
    const label = isBigEndian ? 'utf-16be' : encoding.replace(/-BOM$/i, '')
    const text = new TextDecoder(label, { fatal: true }).decode(bytes)
    return text.replaceAll('\r\n', '\n') === stored.replaceAll('\r\n', '\n')
  } catch {
    // The encoding is unknown, or the file isn't in it.
    return false
  }
}
