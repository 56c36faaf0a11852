import { createHash } from 'node:crypto'
import { appendFileSync, existsSync, mkdirSync, renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { deflateSync } from 'node:zlib'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { Repository } from 'es-git'
import { leadsOutside } from '../../disk/inside'
import { replaceFileSync } from '../../disk/replace-file'
import { removeWhenFree } from '../../disk/temporary-file'
import type { Identity } from './identity'
import { takeLock } from './index-file'
import { staysInside } from './interrupted-change'
import { commonDir } from './repository'
import { retryLonger } from './retry-longer'

interface NewCommit {
  treeId: string
  /** The commit that HEAD names, or undefined for the first commit of a branch. */
  parentId: string | undefined
  author: Identity
  committer: Identity
  message: string
}

const HEAD = 'HEAD'
const NO_COMMIT = '0'.repeat(40)

/**
 * Commits to the current branch, or to a detached HEAD, and returns the id of the commit. es-git could do it, too, but
 * would record every time as UTC.
 */
export function writeCommit(
  repo: Repository,
  { treeId, parentId, author, committer, message }: NewCommit,
  now = new Date(),
): string {
  const sign = ({ name, email }: Identity) => `${plain(name)} <${plain(email)}> ${gitTime(now)}`
  const headers = [
    `tree ${treeId}`,
    ...(parentId ? [`parent ${parentId}`] : []),
    `author ${sign(author)}`,
    `committer ${sign(committer)}`,
  ]
  const id = writeObject(repo, 'commit', Buffer.from(`${headers.join('\n')}\n\n${message}`))
  const kind = parentId ? 'commit' : 'commit (initial)'
  const logLine = `${parentId ?? NO_COMMIT} ${id} ${sign(committer)}\t${kind}: ${message.replace(/\n.*/s, '')}\n`
  moveHead(repo, parentId, id, logLine)
  return id
}

function writeObject(repo: Repository, type: string, content: Buffer): string {
  const data = Buffer.concat([Buffer.from(`${type} ${content.length}\0`), content])
  const id = createHash('sha1').update(data).digest('hex')
  const path = join(commonDir(repo), 'objects', id.slice(0, 2), id.slice(2))
  mkdirSync(dirname(path), { recursive: true })
  if (!existsSync(path)) replaceFileSync(path, deflateSync(data))
  return id
}

/** Follows git's locking protocol. Throws if HEAD no longer names the commit `from`. */
function moveHead(repo: Repository, from: string | undefined, to: string, logLine: string) {
  const ref = findMovedReference(repo)
  const folder = ref === HEAD ? repo.path() : commonDir(repo)
  // A received repository can have a HEAD that leads to any file of the user.
  if (ref !== HEAD && !(ref.startsWith('refs/') && staysInside(folder, ref)))
    throw new Error(`HEAD names an invalid branch: '${ref}'`)
  const path = join(folder, ref)
  const lock = `${path}.lock`
  mkdirSync(dirname(path), { recursive: true })
  takeLock(lock, `${to}\n`)
  try {
    if ((repo.findReference(ref)?.target() ?? undefined) !== from)
      throw new Error('another program has committed meanwhile — try again')
    retryLonger(() => renameSync(lock, path))
  } catch (error) {
    removeWhenFree(lock)
    throw error
  }
  if (repo.config().findBool('core.logAllRefUpdates') === false) return
  try {
    const logs = new Map([
      [join(folder, 'logs', ref), folder],
      [join(repo.path(), 'logs', HEAD), repo.path()],
    ])
    for (const [log, gitDir] of logs) {
      if (leadsOutside(join(gitDir, 'logs'), log)) continue
      mkdirSync(dirname(log), { recursive: true })
      appendFileSync(log, logLine)
    }
  } catch (error) {
    // The commit has been made.
    reportUnexpected(error)
  }
}

/** Returns the branch that HEAD names, also through another name for it, or "HEAD" if that is detached. */
function findMovedReference(repo: Repository): string {
  let ref = HEAD
  for (let target = symbolicTarget(repo, ref); target; target = symbolicTarget(repo, ref)) ref = target
  return ref
}

const symbolicTarget = (repo: Repository, ref: string) => repo.findReference(ref)?.symbolicTarget()

/** Git's separators can't be part of a name or an address. */
const plain = (text: string) => text.replace(/[<>\r\n\0]/g, '').trim()

/** Seconds since 1970 and the user's time zone, such as "1700000000 +0530". */
function gitTime(date: Date): string {
  const offset = -date.getTimezoneOffset()
  const minutes = Math.abs(offset)
  const zone = String(Math.floor(minutes / 60) * 100 + (minutes % 60)).padStart(4, '0')
  return `${Math.floor(date.getTime() / 1000)} ${offset < 0 ? '-' : '+'}${zone}`
}
