/*
 * Turns requests about a folder into calls to a git worker and shapes the answers for the caller.
 * An operation first resolves `root` to the top of its repository, and its worker call then waits
 * in one queue. Changes go through `change`, which turns a worker's error into a result with `ok:
 * false`, whereas the reads of branches and unshared commits reject. Creating a repository takes
 * its own path, because `checkInitFolder` must first establish that there is none.
 */
import { lstat, stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { createTaskQueue, shareNextRun } from '@tarn-forge/common/task-queue'
import { isInside } from '../disk/inside'
import type {
  GitBranchList,
  GitInitPreview,
  GitInitResult,
  GitLog,
  GitOpResult,
  GitRequest,
  GitStageResult,
  GitStatusResult,
  GitUnsharedCommits,
} from './channels'
import { gitErrorText } from './error-text'
import { findRepo } from './find-repo'
import type { CallGit, GitAuthor } from './git-protocol'
import { lossText } from './loss-text'
import { checkRepoPaths } from './repo-paths'

export type GitService = ReturnType<typeof createGitService>

/** Local git. `root` is any folder of the repository; requests run one after another, in the order of the calls. */
export function createGitService(
  callWorker: CallGit,
  getAuthor: () => GitAuthor = () => ({}),
  onFilesRemoved: (paths: string[]) => void = () => {},
) {
  const enqueue = createTaskQueue()
  const call: CallGit = (method, args) => enqueue(() => callWorker(method, args))
  // Takes `callWorker` and not `call`, since `enqueue` is passed along already and `call` would
  // queue the request a second time. A failed read still resolves, as an empty status with `error`
  // set.
  const readStatus = shareNextRun(
    (top: string) =>
      callWorker('status', { top }).catch((error) => ({
        ...emptyStatus(true, top),
        error: messageOf(error),
      })),
    enqueue,
  )

  return {
    gitStatus,
    gitStage,
    gitStageAll: (root: string) => change(root, (top) => call('stageAll', { top })),
    // The paths are checked inside the callback, so a bad one such as `../a` comes back as `ok:
    // false` and no request reaches the worker.
    gitUnstage: (paths: unknown, root: string) =>
      change(root, (top) => call('unstage', { top, paths: checkRepoPaths(paths) })),
    gitUnstageAll: (root: string) => change(root, (top) => call('unstageAll', { top })),
    gitDiscard: (paths: unknown, root: string, modified?: number[]) =>
      change(root, async (top) => {
        const { removed } = await call('discard', { top, paths: checkRepoPaths(paths), modified })
        // The worker names files relative to `top`, while the listener gets full paths, and only
        // once the discard has succeeded. The empty object below keeps `removed` out of the
        // result.
        onFilesRemoved(removed.map((path) => join(top, path)))
        return {}
      }),
    gitCommitStaged: (message: string, root: string, branch?: string | null) =>
      change(root, (top) => call('commit', { top, message, author: getAuthor(), branch })),
    gitCheckout: (name: string, create: boolean, root: string) =>
      change(root, async (top) => {
        const { current, removed } = await call('checkout', { top, name, create })
        onFilesRemoved(removed.map((path) => join(top, path)))
        return { current }
      }),
    gitDeleteBranch: (name: string, root: string, tip?: string) =>
      change(root, (top) => call('deleteBranch', { top, name, tip })),

    /** Returns when each file was last changed, in milliseconds since the epoch; 0 for a file that is gone. */
    async gitModified(paths: unknown, root: string): Promise<number[]> {
      const top = (await findRepo(root)) ?? root
      // `lstat` reads the entry itself, so a symbolic link gives its own time and not that of its
      // target. One unreadable file gives 0 and does not fail the whole list.
      const timeOf = (path: string) =>
        lstat(join(top, path)).then(
          ({ mtimeMs }) => mtimeMs,
          () => 0,
        )
      return Promise.all(checkRepoPaths(paths).map(timeOf))
    },

    async gitUnsharedCommits(root: string, name?: string): Promise<GitUnsharedCommits> {
      const top = await findRepo(root)
      if (!top) throw new Error('not a git repository')
      return call('unsharedCommits', { top, name })
    },

    async gitBranches(root: string): Promise<GitBranchList> {
      const top = await findRepo(root)
      if (!top) return { isRepo: false, current: null, branches: [], inUse: [] }
      return { isRepo: true, ...(await call('branches', { top })) }
    },

    async gitLog(root: string): Promise<GitLog> {
      const top = await findRepo(root)
      // A branch without commits has no history to walk; an unreadable repository is reported by its status.
      return { isRepo: top !== null, commits: top ? await call('log', { top }).catch(() => []) : [] }
    },

    initRepo,

    /** Returns what the first commit of a new repository would hold, or null if `initRepo` would create none. */
    async previewInit(root: string, aotRoot: string): Promise<GitInitPreview | null> {
      const outcome = await checkInitFolder(root, aotRoot)
      return 'top' in outcome ? call('previewInit', outcome) : null
    },
  }

  async function gitStage(paths: unknown, root: string, dropped?: string[]): Promise<GitStageResult> {
    // Filled inside the callback, so that the message below has the normalized paths: for
    // `./a.xml` and a lost element `X` it reads `'a.xml' lacks X, which one side has added`.
    const checked: string[] = []
    const result = await change(root, (top) => {
      checked.push(...checkRepoPaths(paths))
      return call('stage', { top, paths: checked, dropped })
    })
    // Lost elements arrive in an answer that `change` has marked `ok: true`. It becomes a failure
    // here, with `lost` kept for the caller.
    if (!result.ok || !result.lost) return result
    const { lost } = result
    return { isRepo: true, ok: false, error: lossText(checked.join(', '), lost), lost }
  }

  async function gitStatus(root: string): Promise<GitStatusResult> {
    const top = await findRepo(root)
    return top ? readStatus(top) : emptyStatus(false, root)
  }

  async function initRepo(
    root: string,
    { seedGitignore = true, initialCommit = true }: Pick<GitRequest, 'seedGitignore' | 'initialCommit'> = {},
    aotRoot = '',
  ): Promise<GitInitResult> {
    const outcome = await checkInitFolder(root, aotRoot)
    if (!('top' in outcome)) return outcome
    const { top } = outcome
    try {
      return { ok: true, ...(await call('init', { top, seedGitignore, initialCommit, author: getAuthor() })) }
    } catch (error) {
      return refuse(gitErrorText(error, top))
    }
  }
}

/** Returns the absolute folder if it can get a repository, else the result of `git:init`. */
async function checkInitFolder(root: string, aotRoot: string): Promise<{ top: string } | GitInitResult> {
  // Must come before `resolve`, which turns an empty string into the current directory of the
  // process.
  if (root.trim() === '') return refuse('git init requires an explicit project folder root')
  const top = resolve(root.trim())
  try {
    if (!(await stat(top)).isDirectory()) return refuse(`not a directory: ${top}`)
  } catch (error) {
    return refuse(`cannot access ${top}: ${messageOf(error)}`)
  }
  const existingRepoRoot = await findRepo(top)
  // Comes before the check of the metadata root, so a repository at exactly this folder counts as
  // success even in there.
  if (existingRepoRoot === top) return { ok: true, already: true }
  if (aotRoot && isInside(aotRoot, top, true))
    return refuse('refusing to init a repository inside the AOT metadata root')
  // For `/w/p` with a repository at `/w`, the result carries `/w` both in the reason and in
  // `existingRepoRoot`.
  if (existingRepoRoot) {
    const reason = `an enclosing repository already exists at ${existingRepoRoot} — use the existing repo instead`
    return { ok: false, reason, existingRepoRoot }
  }
  return { top }
}

/**
 * `findRepo` runs outside the `try`, so its rejection reaches the caller; only errors of `work`
 * become a result. Fields that `work` returns are spread last and would replace an `isRepo` or
 * `ok`.
 */
async function change<T>(root: string, work: (top: string) => Promise<T>): Promise<GitOpResult<T>> {
  const top = await findRepo(root)
  if (!top) return { isRepo: false, ok: false, error: 'not a git repository' }
  try {
    return { isRepo: true, ok: true, ...(await work(top)) }
  } catch (error) {
    return { isRepo: true, ok: false, error: gitErrorText(error, top) }
  }
}

function emptyStatus(isRepo: boolean, root: string): GitStatusResult {
  return { isRepo, root, branch: null, files: [], staged: [], unstaged: [], conflicts: [], merging: false }
}
