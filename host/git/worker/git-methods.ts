import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { PROJECT_GITIGNORE_TEXT } from '@tarn-forge/scaffolding/project-gitignore'
import { initRepository, openRepository } from 'es-git'
import type { GitStatusResult } from '../channels'
import { gitErrorText } from '../error-text'
import type { CallGit, RepositoryMethods } from '../git-protocol'
import { checkout, deleteBranch, listBranches, readLog } from './branches'
import { discard } from './discard'
import { mergeState } from './merge-state'
import { currentBranch } from './repository'
import { commitStaged, stage, stageAll, unstage } from './staging'
import { readRowsAndRefreshIndex } from './status'
import { statusLists } from './status-lists'
import { undoInterruptedSwitch } from './undoable-switch'

/** Runs one method. It blocks the thread, so the host calls it through the worker. */
export const runGitMethod: CallGit = (method, args) => methods[method](args)

/** Every request opens the repository again, so that it sees what other tools have changed. */
async function open(top: string) {
  const repo = await openRepository(top, { noSearch: true })
  await undoInterruptedSwitch(repo)
  return repo
}

const methods: {
  [M in keyof RepositoryMethods]: (
    args: RepositoryMethods[M]['args'],
  ) => Promise<RepositoryMethods[M]['result']>
} = {
  status: ({ top }) => readStatus(top),
  stage: async ({ top, paths }) => stage(await open(top), paths),
  async stageAll({ top }) {
    const refusals = stageAll(await open(top))
    if (refusals.length > 0) throw new Error(`${refusals.length} not staged: ${refusals[0]}`)
  },
  async unstage({ top, paths }) {
    const selected = new Set(paths)
    unstage(await open(top), ({ path }) => selected.has(path))
  },
  async unstageAll({ top }) {
    const conflicts = new Set(mergeState(top).conflicts)
    unstage(await open(top), ({ path }) => !conflicts.has(path))
  },
  discard: async ({ top, paths }) => discard(await open(top), paths),
  async commit({ top, message, author }) {
    if (message.trim() === '') throw new Error('empty commit message')
    if (mergeState(top).merging) throw new Error('merge in progress — resolve conflicts and stage them first')
    return { oid: commitStaged(await open(top), message, author) }
  },
  async branches({ top }) {
    const repo = await open(top)
    return { current: currentBranch(repo), branches: listBranches(repo) }
  },
  async checkout({ top, name, create }) {
    checkout(await open(top), name, create)
    return { current: name }
  },
  deleteBranch: async ({ top, name }) => deleteBranch(await open(top), name),
  log: async ({ top }) => readLog(await open(top)),
  async init({ top, seedGitignore, initialCommit, author }) {
    const repo = await initRepository(top, { initialHead: 'main' })
    const gitignore = join(top, '.gitignore')
    if (seedGitignore && !existsSync(gitignore))
      writeFileSync(gitignore, PROJECT_GITIGNORE_TEXT, { flag: 'wx' })
    if (!initialCommit) return {}
    // What can't be staged stays untracked, and shows up as a change.
    stageAll(repo)
    return repo.index().isEmpty() ? {} : { commitOid: commitStaged(repo, 'chore: initial commit', author) }
  },
}

async function readStatus(top: string): Promise<GitStatusResult> {
  const { merging, conflicts } = mergeState(top)
  let branch: string | null = null
  try {
    const repo = await open(top)
    branch = currentBranch(repo)
    const rows = await readRowsAndRefreshIndex(repo)
    // A rebase or a cherry-pick leaves conflicts too, without a merge in progress.
    const unmerged = rows.filter(({ index }) => index === 'unmerged').map(({ path }) => path)
    return { isRepo: true, root: top, branch, ...statusLists(rows, merging ? conflicts : unmerged), merging }
  } catch (error) {
    return {
      isRepo: true,
      root: top,
      branch,
      ...statusLists([], conflicts),
      merging,
      error: gitErrorText(error),
    }
  }
}
