import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'

const TEST_ENV = {
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_CONFIG_GLOBAL: '',
  GIT_AUTHOR_NAME: 'Tester',
  GIT_AUTHOR_EMAIL: 'tester@example.test',
  GIT_COMMITTER_NAME: 'Tester',
  GIT_COMMITTER_EMAIL: 'tester@example.test',
}

export type TestRepo = ReturnType<typeof repoAt>

/** Drives a folder with the system's git, without the user's configuration. */
export function repoAt(root: string) {
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', root, ...args], {
      encoding: 'utf8',
      stdio: 'pipe',
      env: { ...process.env, ...TEST_ENV },
    })
  function write(files: Record<string, string>) {
    for (const [path, text] of Object.entries(files)) {
      mkdirSync(dirname(join(root, path)), { recursive: true })
      writeFileSync(join(root, path), text)
    }
  }
  function commit(files: Record<string, string>, message = 'change') {
    write(files)
    git('add', '-A')
    git('commit', '-qm', message)
  }
  return { root, git, write, commit }
}

/** A temporary repository on "main" with one commit of these files. */
export function tempRepo(files: Record<string, string>): TestRepo {
  const repo = repoAt(tempFolder())
  repo.git('init', '-qb', 'main')
  // libgit2 reads the user's configuration; this overrides the setting that would change the results.
  repo.git('config', 'core.autocrlf', 'false')
  repo.commit(files, 'baseline')
  return repo
}
