/*
 * Runs git requests by name, each on a repository object opened for it. Requests that read call
 * `open`, which first settles what a killed process left behind, so even a read can change files.
 * Requests that write go through `change`, which also refuses foreign files, takes ownership of
 * the repository and tries again while it is locked. Creating a repository bypasses both and
 * cleans up after itself. Errors reject the request, except that a status reports those from
 * opening and reading as part of its result.
 */
import { existsSync, lstatSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { mergeInProgressText } from '@tarn-forge/common/merge-in-progress'
import { removeLeftoverSync } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { PROJECT_GITIGNORE_TEXT } from '@tarn-forge/scaffolding/project-gitignore'
import { initRepository, openRepository, type Repository } from 'es-git'
import type { GitStatusResult } from '../channels'
import { FOREIGN_FILES_TEXT, gitErrorText } from '../error-text'
import type { CallGit, RepositoryMethods } from '../git-protocol'
import { branchesInUse, checkout, deleteBranch, listBranches, readLog, unsharedCommits } from './branches'
import { discard, finishInterruptedDiscard } from './discard'
import { isDamagedIndex } from './index-file'
import { previewInit } from './init-preview'
import {
  dropJournals,
  isInterrupted,
  ownRepository,
  releaseRepository,
  SWITCH_FOLDER,
} from './interrupted-change'
import { followLineEnds, noteChanges } from './line-ends'
import { mergeState } from './merge-state'
import { operationResults } from './operation-results'
import { currentBranch, currentOperation, hasOwnFiles, requireNoLink } from './repository'
import { commitStaged, stage, stageAll, unstage, unstageAll } from './staging'
import { readRowsAndRefreshIndex } from './status'
import { statusLists } from './status-lists'
import { undoInterruptedSwitch } from './undoable-switch'

const LOCK_TIMEOUT_MS = 2000
const LOCK_RETRY_MS = 50

/** Runs one method. It blocks the thread, so the host calls it through the worker. */
export const runGitMethod: CallGit = (method, args) => methods[method](args)

/** Every request opens the repository again, so that it sees what other tools have changed. */
async function open(top: string) {
  let repo = await openRepository(top, { noSearch: true })
  if (followLineEnds(repo)) repo = await openRepository(top, { noSearch: true })
  if (await releaseRepository(repo.path())) {
    // Dropping has to come before the two calls below, which act on the journals. The index is
    // checked for damage only after an interruption, because that check parses the whole file.
    if (!hasOwnFiles(repo, top) || (isInterrupted(repo.path()) && hasDamagedIndex(repo))) dropJournals(repo)
    undoInterruptedSwitch(repo)
    finishInterruptedDiscard(repo)
  }
  return repo
}

/** What was interrupted can't be compared with such an index. */
function hasDamagedIndex(repo: Repository): boolean {
  // A missing file counts as undamaged, so it doesn't matter if no switch was under way. A file
  // that can't be read throws, and the request fails.
  return ['index', join(SWITCH_FOLDER, 'index')].some((name) => isDamagedIndex(join(repo.path(), name)))
}

/** Another git, such as that of a shell prompt, may have the index locked for a moment. */
async function change<T>(top: string, work: (repo: Repository) => T | Promise<T>): Promise<T> {
  // Set once for all attempts and compared after a failed one, so it never cuts off running work.
  // Pauses of 50 ms allow about 40 retries in 2000 ms.
  const deadline = Date.now() + LOCK_TIMEOUT_MS
  for (;;) {
    // Opening and the two checks are outside the `try`, so their errors end the request at once,
    // even those about a lock.
    const repo = await open(top)
    if (!hasOwnFiles(repo, top)) throw new Error(FOREIGN_FILES_TEXT)
    requireNoLink(repo, join(repo.path(), 'index'))
    try {
      // Without `await`, a rejection would bypass the `catch` and nothing would be retried. `work`
      // starts from the beginning each time, with a new repository object.
      return await ownRepository(repo, () => work(repo))
    } catch (error) {
      // Matches by the start of the message, so rewording the error of `takeLock` would end the
      // retries.
      if (!/^the (index|repository) is locked/.test(messageOf(error)) || Date.now() > deadline) throw error
    }
    await delay(LOCK_RETRY_MS)
  }
}

const methods: {
  [M in keyof RepositoryMethods]: (
    args: RepositoryMethods[M]['args'],
  ) => Promise<RepositoryMethods[M]['result']>
} = {
  status: ({ top }) => readStatus(top),
  async stage({ top, paths, dropped }) {
    const lost = await change(top, (repo) => stage(repo, paths, dropped))
    return lost.length > 0 ? { lost } : {}
  },
  async stageAll({ top }) {
    const refusals = await change(top, stageAll)
    // Thrown after `change` has returned, so the refusals neither cause a retry nor undo what was
    // staged.
    if (refusals.length > 0) throw new Error(`${refusals.length} not staged: ${refusals[0]}`)
  },
  unstage: ({ top, paths }) => change(top, (repo) => unstage(repo, paths)),
  unstageAll: ({ top }) =>
    change(top, (repo) => {
      const keptCount = unstageAll(repo, operationResults(repo, mergeState(top)))
      return keptCount > 0 ? { keptCount } : {}
    }),
  // `modified` belongs to `paths` by position, and 0 means that the file didn't exist: for `['a',
  // 'b']` and `[5, 0]`, `b` must still be missing. A changed file that is named only through its
  // folder has no position and is refused.
  discard: async ({ top, paths, modified }) => ({
    removed: await change(top, (repo) => discard(repo, paths, modified)),
  }),
  async commit({ top, message, author, branch }) {
    if (message.trim() === '') throw new Error('empty commit message')
    if (mergeState(top).merging) throw new Error(mergeInProgressText(top))
    return { oid: await change(top, (repo) => commitStaged(repo, message, author, branch)) }
  },
  async branches({ top }) {
    const repo = await open(top)
    return { current: currentBranch(repo), branches: listBranches(repo), inUse: branchesInUse(repo) }
  },
  async checkout({ top, name, create }) {
    return { current: name, removed: await change(top, (repo) => checkout(repo, name, create)) }
  },
  deleteBranch: ({ top, name, tip }) => change(top, (repo) => deleteBranch(repo, name, tip)),
  unsharedCommits: async ({ top, name }) => unsharedCommits(await open(top), name),
  log: async ({ top }) => readLog(await open(top)),
  previewInit: ({ top }) => previewInit(top),
  async init(args) {
    const { top } = args
    // Listed before anything is created, so a failure removes just what this attempt added. With
    // an existing `.gitignore`, the list is `.git` alone. `lstatSync` also finds broken links.
    const created = ['.git', '.gitignore']
      .map((name) => join(top, name))
      .filter((path) => !lstatSync(path, { throwIfNoEntry: false }))
    try {
      return await init(args)
    } catch (error) {
      // What is left would count as a repository, and a second attempt would do nothing.
      for (const path of created) removeLeftoverSync(path, reportUnexpected)
      throw error
    }
  },
}

async function init({ top, seedGitignore, initialCommit, author }: RepositoryMethods['init']['args']) {
  const repo = await initRepository(top, { initialHead: 'main' })
  const gitignore = join(top, '.gitignore')
  // `wx` makes the write fail if the file has appeared since the check, instead of overwriting it.
  if (seedGitignore && !existsSync(gitignore))
    writeFileSync(gitignore, PROJECT_GITIGNORE_TEXT, { flag: 'wx' })
  if (!initialCommit) return {}
  return ownRepository(repo, async () => {
    // What can't be staged stays untracked, and shows up as a change.
    stageAll(repo)
    if (repo.index().isEmpty()) return {}
    return { commitOid: await commitStaged(repo, 'chore: initial commit', author) }
  })
}

async function readStatus(top: string): Promise<GitStatusResult> {
  // Read before the repository is opened, so that the `catch` can still list the conflicts if
  // opening fails.
  const { merging, conflicts } = mergeState(top)
  let branch: string | null = null
  try {
    let repo = await open(top)
    branch = currentBranch(repo)
    const operation = currentOperation(repo)
    let rows = await readRowsAndRefreshIndex(repo)
    // The rows are read a second time at most, with a newly opened repository.
    if (noteChanges(repo, rows)) {
      repo = await open(top)
      rows = await readRowsAndRefreshIndex(repo)
    }
    const lists = statusLists(rows)
    return { isRepo: true, root: top, branch, ...lists, merging, ...(operation && { operation }) }
  } catch (error) {
    // `branch` keeps its name if a step after `currentBranch` failed, and is null if opening did.
    return {
      isRepo: true,
      root: top,
      branch,
      ...statusLists(
        conflicts.map((path) => ({ path, inHead: true, workTree: 'changed', index: 'unmerged' })),
      ),
      merging,
      error: gitErrorText(error, top),
    }
  }
}
