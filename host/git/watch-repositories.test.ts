import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test } from 'vitest'
import { repoAt, tempRepo } from '../testing/git-repo'
import { createGitService } from './git-service'
import { createRepositoryWatcher } from './watch-repositories'
import { runGitMethod } from './worker/git-methods'

test('git commands in a linked work tree are noticed, and reading its status changes nothing', async () => {
  const main = tempRepo({ a: '1' })
  const linked = repoAt(join(tempFolder(), 'linked'))
  main.git('worktree', 'add', '-qb', 'side', linked.root)
  let changes: boolean[] = []
  const watcher = createRepositoryWatcher(({ isHead }) => changes.push(isHead))
  onTestFinished(() => watcher.watch([]))
  await watcher.watch([linked.root])
  // The folders are opened one after another; the last one is that of the branches.
  await expect
    .poll(() => {
      main.git('update-ref', 'refs/heads/probe', 'main')
      main.git('update-ref', '-d', 'refs/heads/probe')
      return changes.length
    })
    .toBeGreaterThan(0)

  const settle = async () => {
    for (let seen = -1; seen !== changes.length; await delay(600)) seen = changes.length
    changes = []
  }
  linked.write({ a: '2' })
  for (const [command, isHead] of [
    [['add', 'a'], false],
    [['commit', '-qm', 'x'], false],
    [['branch', 'new/one'], false],
    [['switch', '-q', 'new/one'], true],
    [['reset', '-q', '--hard', 'HEAD^'], true],
  ] as const) {
    await settle()
    linked.git(...command)
    await expect.poll(() => changes, { message: command.join(' ') }).toContain(isHead)
  }
  const git = createGitService(runGitMethod)
  await git.gitStatus(linked.root)
  await settle()
  await git.gitStatus(linked.root)
  await delay(600)
  expect(changes).toEqual([])
})

test('a repository that is created in a watched folder is noticed and followed', async () => {
  const repo = repoAt(tempFolder({ a: '' }))
  let changes = 0
  const watcher = createRepositoryWatcher(() => changes++)
  onTestFinished(() => watcher.watch([]))
  await watcher.watch([repo.root])
  // The folder is opened a moment later.
  await expect
    .poll(() => {
      removePathSync(join(repo.root, '.git'))
      repo.git('init', '-q')
      return delay(600).then(() => changes)
    })
    .toBeGreaterThan(0)
  const seen = changes
  await expect
    .poll(() => {
      repo.git('add', 'a')
      repo.git('rm', '-q', '--cached', 'a')
      return changes
    })
    .toBeGreaterThan(seen)
})
