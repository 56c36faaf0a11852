/*
 * Runs the git service on temporary repositories whose files on disk have other line ends than the
 * stored ones, while no configuration explains why. The conversion then has to be guessed from the
 * working tree, and the tests follow it through status, staging, discarding and checkout. The
 * environment stubs must come first, then the preparation of the configuration, then any use of
 * libgit2, which looks for its folders only once.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { beforeAll, expect, test, vi } from 'vitest'
import { type TestRepo, tempRepo } from '../../testing/git-repo'
import { createGitService } from '../git-service'
import { runGitMethod } from './git-methods'
import { prepareLineEndConfig } from './line-end-config'

// Without any configuration of git, as for users who have only the git of Visual Studio.
vi.stubEnv('HOME', tempFolder())
vi.stubEnv('XDG_CONFIG_HOME', undefined)
beforeAll(() => prepareLineEndConfig())
const git = createGitService(runGitMethod)

const LINES = '1\n2\n3\n'
const withCrlf = (text: string) => text.replaceAll('\n', '\r\n')
const read = ({ root }: TestRepo, path: string) => readFileSync(join(root, path), 'utf8')

/** A working tree as git writes it with `core.autocrlf=true`. */
function convertedRepo() {
  const repo = tempRepo({ 'a.xml': LINES, 'b.xml': LINES, 'crlf.txt': withCrlf(LINES), one: 'one' })
  repo.git('checkout', '-qb', 'side')
  repo.commit({ 'b.xml': `${LINES}side\n`, 'new.xml': LINES })
  repo.git('checkout', '-q', 'main')
  // A setting in the repository's own configuration would decide, and nothing would be guessed.
  repo.git('config', '--unset', 'core.autocrlf')
  repo.write({ 'a.xml': withCrlf(LINES), 'b.xml': withCrlf(LINES) })
  return repo
}

test('files that were checked out with CRLF keep it, and their repository keeps LF', async () => {
  const repo = convertedRepo()
  expect((await git.gitStatus(repo.root)).files).toEqual([])
  repo.write({ 'a.xml': withCrlf(LINES.replace('2', 'two')), 'crlf.txt': withCrlf('1\n2\n4\n') })
  expect((await git.gitStatus(repo.root)).files.map(({ path }) => path)).toEqual(['a.xml', 'crlf.txt'])
  await git.gitStageAll(repo.root)
  expect(await git.gitCommitStaged('x', repo.root)).toMatchObject({ ok: true })
  // One line each way per file. Had `a.xml` been staged with CRLF, all three of its lines would
  // count as changed.
  expect(repo.git('show', '--numstat', '--format=')).toBe('1\t1\ta.xml\n1\t1\tcrlf.txt\n')

  repo.write({ 'a.xml': 'edited\r\n' })
  await git.gitDiscard(['a.xml'], repo.root)
  expect(read(repo, 'a.xml')).toBe(withCrlf(LINES.replace('2', 'two')))
  expect(await git.gitCheckout('side', false, repo.root)).toMatchObject({ ok: true })
  // `new.xml` exists only on `side`, so its CRLF can only come from the checkout.
  expect([read(repo, 'b.xml'), read(repo, 'new.xml')]).toEqual([withCrlf(`${LINES}side\n`), withCrlf(LINES)])
  expect((await git.gitStatus(repo.root)).files).toEqual([])
})

test.each([
  ['core.autocrlf in the repository', (repo: TestRepo) => repo.git('config', 'core.autocrlf', 'false')],
  ['an attribute', (repo: TestRepo) => repo.write({ '.git/info/attributes': '*.xml -text' })],
])('%s decides instead', async (_name, configure) => {
  const repo = convertedRepo()
  configure(repo)
  const { files } = await git.gitStatus(repo.root)
  expect(files.map(({ path }) => path)).toEqual(['a.xml', 'b.xml'])
})

test('a working tree with LF keeps it, also beside a single file with CRLF', async () => {
  const many = Object.fromEntries(Array.from({ length: 200 }, (_, n) => [`dir/${n}.xml`, LINES]))
  const repo = tempRepo(many)
  repo.git('config', '--unset', 'core.autocrlf')
  repo.write({
    'dir/1.xml': 'edited\n',
    'dir/101.xml': withCrlf(`${LINES}4\n`),
    'dir/103.xml': withCrlf(LINES),
  })
  // `103.xml` differs only in its line ends, so `1.xml` and `101.xml` remain. The second round
  // shows that the guess holds once `103.xml` no longer counts as changed.
  for (let times = 0; times < 2; times++) expect((await git.gitStatus(repo.root)).files).toHaveLength(2)
  await git.gitDiscard(['dir/1.xml'], repo.root)
  // The few CRLF files are outnumbered, which gives `input`: it converts on staging only, so a
  // discarded file comes back with LF.
  expect(read(repo, 'dir/1.xml')).toBe(LINES)
  await git.gitStageAll(repo.root)
  // `git diff --cached` may read the file in the working tree instead of the staged version.
  expect(repo.git('diff', '--cached', '--name-only')).toBe('dir/101.xml\n')
  expect(repo.git('show', ':dir/101.xml')).toBe(`${LINES}4\n`)
})
