/*
 * Runs the operations on remotes with the real git, against temporary repositories whose remote is
 * a bare repository in another folder, so no server is needed. A typical test first publishes the
 * branch, because pull and push need the upstream that this sets, then lets a second clone push
 * and checks results, counts and files. The callbacks given to `createRemoteOps` let a test step
 * in during an operation, while shell scripts in place of git or its helpers expose timing and
 * started programs. Tests share the environment and `ops`, but create their own folders.
 */
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { expectProcessGone } from '@tarn-forge/testing/process-gone'
import { installStandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createGitService } from '../git/git-service'
import { runGitMethod } from '../git/worker/git-methods'
import { repoAt, tempRepo } from '../testing/git-repo'
import { testHost } from '../testing/test-host'
import { AUTO_FETCH_INTERVAL_MS, startAutoFetch } from './auto-fetch'
import type { RemoteOp, RemoteState } from './channels'
import { createRedactingStream, withoutUserInfo } from './git-output'
import { type GitRunResult, resolveGitExe, runGit } from './git-process'
import { createRemoteOps } from './remote-ops'
import { startGitRemoteService } from './start'
import { createUsedRemotes } from './used-remotes'

// Replaces the user's git settings and leaves out the system's, which could otherwise change
// messages or get an operation refused. The git processes inherit both variables, so they are set
// before the first one starts. A later test points the first variable at a file that plays the
// user's settings.
vi.stubEnv('GIT_CONFIG_GLOBAL', '')
vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
const ops = createRemoteOps(resolveGitExe())

/**
 * Nothing is pushed yet and the branch has no upstream, so tests that need one call `publish`
 * first.
 */
function repoWithRemote() {
  const remote = repoAt(tempFolder())
  // Git refuses a push to the checked-out branch of a repository with files, so the remote is
  // bare. Its HEAD names main, which clones therefore check out.
  remote.git('init', '--bare', '-b', 'main')
  const repo = tempRepo({ a: 'a' })
  repo.git('remote', 'add', 'origin', remote.root)
  return { repo, remote }
}

/** Pushes a commit that adds the file "b" from another clone. */
function pushFromElsewhere(remoteRoot: string) {
  // The clone needs a published main. Afterwards the remote is one commit ahead, which the first
  // repository doesn't know until it fetches.
  const other = repoAt(tempFolder())
  other.git('clone', remoteRoot, '.')
  other.commit({ b: 'b' }, 'theirs')
  other.git('push')
}

function useFakeTimers() {
  // Promises and the events of child processes must go on in real time, so only these timers are
  // replaced.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
}

test('two clones exchange commits, and a divergence changes nothing', async () => {
  const { repo, remote } = repoWithRemote()
  expect([(await ops.pull(repo.root)).kind, (await ops.push(repo.root)).kind]).toEqual([
    'no-upstream',
    'no-upstream',
  ])
  expect(await ops.publish(repo.root)).toMatchObject({
    ok: true,
    remote: 'origin',
    state: { upstream: 'origin/main' },
  })
  const other = repoAt(tempFolder())
  other.git('clone', remote.root, '.')
  other.commit({ b: 'b' }, 'theirs')
  expect(await ops.sync(other.root)).toMatchObject({ ok: true, stage: 'done' })

  repo.commit({ c: 'c' }, 'ours')
  // Git's "fetch first" is classified as rejected. The counts compare with what was last
  // downloaded, and a rejected push downloads nothing, so `behind` stays 0 until the fetch below
  // makes it 1.
  expect(await ops.push(repo.root)).toMatchObject({ kind: 'rejected', state: { ahead: 1, behind: 0 } })
  expect((await ops.fetch(repo.root)).state.behind).toBe(1)
  // Each side now has one commit that the other lacks, so the pull can't fast-forward. The sync
  // stops before its push, and both commits are still listed on their own sides.
  expect(await ops.sync(repo.root)).toMatchObject({
    error: 'pull failed (diverged)',
    push: null,
    state: { incoming: [{ message: 'theirs', author: 'Tester' }], outgoing: [{ message: 'ours' }] },
  })
})

test('a repository whose files are in the folder of another one never pushes that', async () => {
  const { repo, remote } = repoWithRemote()
  const received = tempRepo({ a: 'a' })
  // Git now takes the folder of `repo` for the top folder of `received`. Commands run there would
  // find the other repository, with its commits and its origin.
  received.git('config', 'core.worktree', repo.root)
  expect(await ops.publish(received.root)).toMatchObject({
    ok: false,
    stderr: expect.stringContaining('core.worktree'),
  })
  // `received` has no remote of its own, so a branch here would have come from `repo`.
  expect(remote.git('branch')).toBe('')
})

test('the progress of an operation is its own output, without that of its queries', async () => {
  const { repo } = repoWithRemote()
  let progress = ''
  const onProgress = (_op: RemoteOp, text: string) => {
    progress += text
  }
  const { stdout, stderr } = await createRemoteOps(resolveGitExe(), { onProgress }).publish(repo.root)
  // Without the m flag, the pattern must match the whole text: exactly two lines, and no progress
  // between or after them.
  expect(stderr).toMatch(/^To .*\n \* \[new branch\] .*\n$/)
  expect(progress).toContain(stderr)
  expect(progress).toContain('Writing objects: 100%')
  expect(progress).toContain(stdout)
  // The push reports short branch names. A full ref name would be the output of a query, which
  // `runGitQuery` doesn't stream.
  expect(progress).not.toContain('refs/')
})

test('quitting waits for the files of a pull, but not for its server', async () => {
  const { repo } = repoWithRemote()
  await ops.publish(repo.root)
  const changeFiles = vi.fn((work: () => Promise<GitRunResult>) => work())
  const { pull } = createRemoteOps(resolveGitExe(), { changeFiles })
  expect(await pull(repo.root)).toMatchObject({ ok: true })
  // An empty folder is no repository, so this pull fails while downloading.
  repo.git('remote', 'set-url', 'origin', tempFolder())
  expect(await pull(repo.root)).toMatchObject({ ok: false })
  // The one call belongs to the first pull, which reaches this step even though it has nothing new
  // to merge. The failed one never gets there.
  expect(changeFiles).toHaveBeenCalledOnce()
})

test('saves wait for the files of a pull, but not for the hooks that run afterwards', async () => {
  const { repo, remote } = repoWithRemote()
  await ops.publish(repo.root)
  pushFromElsewhere(remote.root)
  const hook = join(repo.root, '.git/hooks/post-merge')
  // The hook keeps git running until the file "released" exists. Were the callback below called
  // only after git has ended, the pull would wait forever.
  repo.write({ '.git/hooks/post-merge': '#!/bin/sh\nwhile [ ! -e released ]; do sleep 0.1; done\n' })
  chmodSync(hook, 0o755)
  const { pull } = createRemoteOps(resolveGitExe(), {
    // Reading "b" throws if the callback comes before the pulled files are in place, and writing
    // "released" lets the hook end.
    changeFiles: (work) => work(() => repo.write({ released: readFileSync(join(repo.root, 'b'), 'utf8') })),
  })
  expect(await pull(repo.root)).toMatchObject({ ok: true })
})

test('a branch that follows an address without tracking branches is downloaded before its files change', async () => {
  const { repo, remote } = repoWithRemote()
  await ops.publish(repo.root)
  pushFromElsewhere(remote.root)
  // An address instead of a remote's name leaves git without a tracking branch to update, so the
  // downloaded commit must be found in another way.
  repo.git('config', 'branch.main.remote', remote.root)
  const commands: string[] = []
  const changeFiles = async (work: () => Promise<GitRunResult>) => {
    // Only what was already downloaded can be merged.
    repo.git('config', 'branch.main.remote', tempFolder())
    commands.push('change')
    return work()
  }
  expect(await createRemoteOps(resolveGitExe(), { changeFiles }).pull(repo.root)).toMatchObject({ ok: true })
  expect([commands, existsSync(join(repo.root, 'b'))]).toEqual([['change'], true])
})

test('a pull fails if the server has deleted the branch', async () => {
  const { repo, remote } = repoWithRemote()
  await ops.publish(repo.root)
  // Renames the remote's main, while the local branch still names main as its upstream.
  remote.git('branch', '-m', 'renamed')
  expect(await ops.pull(repo.root)).toMatchObject({
    ok: false,
    stderr: expect.stringContaining('no such ref was fetched'),
  })
})

test('a branch is published under its own name, whatever that is', async () => {
  const { repo, remote } = repoWithRemote()
  // In a refspec, a leading "+" means force, so an unqualified "+main" would push main. The tag of
  // the same name makes the short name ambiguous as well.
  repo.git('checkout', '-b', '+main')
  repo.git('tag', '+main')
  await ops.publish(repo.root)
  expect(remote.git('for-each-ref', '--format=%(refname)')).toBe('refs/heads/+main\n')
})

test('missing git, repository and remote are refused', async () => {
  const { root } = tempRepo({ a: 'a' })
  expect(await createRemoteOps(null).fetch(root)).toMatchObject({ kind: 'unavailable', code: null })
  expect(await ops.fetch(tempFolder())).toMatchObject({ kind: 'not-repo', code: null })
  expect(await ops.publish(root)).toMatchObject({ kind: 'no-remote', code: null })
})

test('credentials are removed from addresses and from output split across chunks', () => {
  // In the first address, everything up to the last "@" before the path goes, so "p@ss" leaves no
  // rest and "a@b" stays. In the last one, the colon comes before the "@", so it isn't taken for
  // `user@host:path`.
  expect(['https://u:p@ss@host/a@b', 'git@host:a', 'C:/a@b'].map(withoutUserInfo)).toEqual([
    'https://host/a@b',
    'host:a',
    'C:/a@b',
  ])
  const pieces: string[] = []
  const stream = createRedactingStream((text) => pieces.push(text))
  stream.write("Password for 'https://sec")
  stream.write("ret@host'")
  stream.end()
  expect(pieces.join('')).toBe("Password for 'https://host'")
})

test('a branch that is checked out during a download is neither merged nor pushed', async () => {
  const { repo, remote } = repoWithRemote()
  await ops.publish(repo.root)
  repo.git('checkout', '-qb', 'release')
  await ops.publish(repo.root)
  repo.commit({ c: 'c' }, 'unfinished')
  pushFromElsewhere(remote.root)
  // Covers both branches on both sides: main must not be merged, and the unfinished commit on
  // release must not be uploaded.
  const heads = () => [repo.git('rev-parse', 'main', 'release'), remote.git('rev-parse', 'main', 'release')]
  const before = heads()
  // Switches branches as soon as git reports the new origin/main, which is after the download and
  // before the merge.
  const switching = createRemoteOps(resolveGitExe(), {
    onProgress: (_op, text) => text.includes('-> origin/main') && repo.git('checkout', '-q', 'release'),
  })
  const stderr = 'nothing was merged: "release" is checked out now, not "main"'
  // The first sync starts on main and loses it on the way. The second starts on release, where the
  // first has left the repository, although main is expected.
  for (const sync of [switching.sync, createRemoteOps(resolveGitExe(), { expectedBranch: 'main' }).sync]) {
    if (sync === switching.sync) repo.git('checkout', '-q', 'main')
    expect(await sync(repo.root)).toMatchObject({ kind: 'error', stderr, push: null })
    expect(heads()).toEqual(before)
  }
})

test('operations on one repository wait for each other, also from its linked work trees', async () => {
  const { repo, remote } = repoWithRemote()
  await ops.publish(repo.root)
  const linked = join(tempFolder(), 'linked')
  repo.git('worktree', 'add', '-q', linked)
  const upload = join(tempFolder(), 'upload')
  // `mkdir` fails if the folder exists, so a second download that starts before the first has
  // ended exits with 1. The pause makes such an overlap likely.
  writeFileSync(
    upload,
    `#!/bin/sh\nmkdir '${upload}.busy' || exit 1\nsleep 0.2\ngit-upload-pack "$@"\nrmdir '${upload}.busy'`,
    { mode: 0o755 },
  )
  repo.git('config', 'remote.origin.uploadpack', upload)
  pushFromElsewhere(remote.root)
  // The linked work tree has another path but shares refs, objects and settings with the
  // repository, so waiting by folder alone would not be enough.
  const results = await Promise.all([ops.pull(repo.root), ops.fetch(linked), ops.fetch(repo.root)])
  expect(results.map(({ stderr, ok }) => ok || stderr)).toEqual([true, true, true])
})

test('a slow download goes on as long as data arrives', async () => {
  const script = join(tempFolder(), 'git')
  writeFileSync(
    script,
    '#!/bin/sh\nfor n in 1 2 3 4 5 6; do sleep 0.2; printf "Receiving objects: $n\\r" >&2; done',
    {
      mode: 0o755,
    },
  )
  // The script takes about 1.2 s in all, twice the limit, but is silent for only 0.2 s at a time.
  // Each piece of output restarts the wait, even without a line break.
  expect(await runGit(script, ['fetch'], 600)).toMatchObject({ code: 0 })
})

test('a git that hangs is killed with its children', async () => {
  const git = installStandIn('scripted', join(tempFolder(), 'git'), { hang: true })
  // Must come before `runGit`, whose watchdog would otherwise wait for 300 real seconds.
  useFakeTimers()
  const result = runGit(git.path, ['fetch'], 300_000)
  // Time is advanced only once the processes run, so that there is something to kill.
  const pids = await git.waitUntilHanging()
  await vi.advanceTimersByTimeAsync(302_000)
  expect(await result).toMatchObject({ code: -1, stderr: '\n[git-remote] timed out after 300s — killed' })
  vi.useRealTimers()
  await expectProcessGone(...pids)
})

test('reading a repository starts no program that its settings name', async () => {
  const { repo, remote } = repoWithRemote()
  remote.git('config', 'uploadpack.allowFilter', 'true')
  await ops.publish(repo.root)
  const marker = join(tempFolder(), 'started')
  const program = join(dirname(marker), 'program')
  writeFileSync(program, `#!/bin/sh\necho > '${marker}'`, { mode: 0o755 })
  // A signed commit, of which HEAD's parent is missing as in a partial clone.
  const [tree, parent] = repo.git('rev-parse', 'HEAD^{tree}', 'HEAD').split('\n')
  const who = 'x <x> 0 +0000'
  // With `log.showSignature`, git would start `gpg.program` to verify even this empty signature.
  const signature = 'gpgsig -----BEGIN PGP SIGNATURE-----\n \n -----END PGP SIGNATURE-----'
  repo.write({
    commit: `tree ${tree}\nparent ${parent}\nauthor ${who}\ncommitter ${who}\n${signature}\n\nx\n`,
  })
  // A soft reset moves the branch to the handmade commit and leaves index and files alone.
  repo.git('reset', '--soft', repo.git('hash-object', '-t', 'commit', '-w', 'commit').trim())
  const settings = [
    ...['core.fsmonitor', 'core.sshCommand', 'core.pager', 'core.editor', 'core.askPass', 'core.gitProxy'],
    ...['core.alternateRefsCommand', 'pager.log', 'gpg.program', 'gpg.ssh.program', 'gpg.x509.program'],
    ...['diff.external', 'diff.x.command', 'diff.x.textconv', 'filter.x.clean', 'filter.x.smudge'],
    ...['filter.x.process', 'merge.x.driver', 'remote.origin.uploadpack', 'remote.origin.receivepack'],
  ]
  for (const name of settings) repo.git('config', name, program)
  for (const name of ['alias.log', 'alias.rev-parse', 'credential.helper'])
    repo.git('config', name, `!${program}`)
  repo.git('config', 'log.showSignature', 'true')
  // Makes git regard missing objects as obtainable from origin, which would start the `uploadpack`
  // program.
  repo.git('config', 'remote.origin.promisor', 'true')
  // The attributes assign the drivers set above to every file, and the changed file gives git a
  // reason to use them.
  repo.write({ '.gitattributes': '* filter=x diff=x merge=x', a: 'changed' })

  const readAll = async () => {
    const local = createGitService(runGitMethod)
    await Promise.all([local.gitStatus(repo.root), local.gitBranches(repo.root), local.gitLog(repo.root)])
    return ops.remoteState(repo.root)
  }
  expect(await readAll()).toMatchObject({ ahead: 1, outgoing: [{ message: 'x' }] })
  expect(existsSync(marker)).toBe(false)
  // Deletes the parent's object file, named by the first two digits of its id and the rest. The
  // next read comes upon the gap and must not try to download it.
  removePathSync(join(repo.root, '.git/objects', parent!.slice(0, 2), parent!.slice(2)))
  await readAll()
  expect(existsSync(marker)).toBe(false)

  expect(await ops.fetch(repo.root)).toMatchObject({
    ok: false,
    stderr: expect.stringContaining('core.alternate'),
  })
  expect(existsSync(marker)).toBe(false)
  repo.git('config', '--unset', 'core.alternateRefsCommand')
  await ops.fetch(repo.root)
  // The counter-check: once the refused setting is gone, a fetch does start a named program. This
  // shows that the marker works and that its absence above means something.
  expect(existsSync(marker)).toBe(true)
})

// Each row has settings and the texts that the refusal must contain, or null if they are allowed.
// A proxy or a disabled certificate check passes alone but not together, and an empty proxy
// doesn't count. Section and variable are reported in lower case, the part between them as
// written, as in `lfs.customTransfer.x.path`.
test.each([
  [['core.alternateRefsCommand=x'], ['core.alternaterefscommand', 'in the terminal']],
  [['lfs.standaloneTransferAgent=x', 'lfs.customTransfer.x.path=x'], ['lfs.customTransfer.x.path']],
  [
    ['http.proxy=http://x', 'http.sslVerify=false'],
    ['http.proxy, http.sslverify', 'in the terminal'],
  ],
  [
    ['remote.a@b.proxy=http://x', 'http.https://x.sslVerify=0'],
    ['remote.a@b.proxy, http.https://x.sslverify'],
  ],
  [['http.https://x/.proxy=http://x', 'http.sslCAInfo=.git/ca'], ['http.https://x/.proxy, http.sslcainfo']],
  [['gc.recentObjectsHook=x'], ['gc.recentobjectshook']],
  [['http.saveCookies=1'], ['http.savecookies', 'in the terminal']],
  [
    ['http.https://x/.saveCookies=yes', 'http.cookieFile=x'],
    ['http.https://x/.savecookies, http.cookiefile'],
  ],
  [['http.saveCookies=off', 'http.cookieFile=x'], null],
  [['http.proxy=http://x', 'http.sslVerify=true', 'http.postBuffer=9'], null],
  [['http.proxy=', 'http.sslVerify=false', 'lfs.repositoryformatversion=0'], null],
  [['http.https://x/.sslVerify=false', 'lfs.https://x/info/lfs.access=basic', 'lfs.locksverify=true'], null],
])('with the settings %j, fetch and push are refused as %j', async (settings, texts) => {
  const { repo } = repoWithRemote()
  await ops.publish(repo.root)
  // Splits at the first "=" only, so "http.proxy=" yields an empty value, and a value may contain
  // "=" itself.
  for (const setting of settings) repo.git('config', ...setting.split(/=(.*)/, 2))
  const refusal = { ok: false, code: null }
  for (const result of [await ops.fetch(repo.root), await ops.push(repo.root), await ops.pull(repo.root)]) {
    expect(result).toMatchObject(texts ? refusal : { ok: true })
    for (const text of texts ?? []) expect(result.stderr).toContain(text)
  }
})

test('settings that let a server overwrite a file are refused however they are written, unless they are of the user', async () => {
  const { repo } = repoWithRemote()
  await ops.publish(repo.root)
  repo.git('config', 'extensions.worktreeConfig', 'true')
  const config = readFileSync(join(repo.root, '.git/config'), 'utf8')
  // A variable without "=" is true, and git ignores the case of section and variable.
  const save = '[HTTP "https://x/"]\n SAVECOOKIES\n'
  for (const files of [
    { config: config + save },
    { config: `${config}[include]\n path = more\n`, more: save },
    { config, 'config.worktree': save },
  ]) {
    // Each round writes `config` anew, which removes the setting or the include of the round
    // before.
    for (const [name, text] of Object.entries(files)) repo.write({ [`.git/${name}`]: text })
    expect((await ops.fetch(repo.root)).stderr).toContain('(http.https://x/.savecookies)')
  }
  repo.write({ '.git/config.worktree': '' })
  // The same section now comes from the user's file, where it may also name the cookie file.
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(tempFolder({ gitconfig: `${save} cookieFile = /x\n` }), 'gitconfig'))
  expect(await ops.fetch(repo.root)).toMatchObject({ ok: true })
  // Saving is still switched on by the user, but now the repository chooses the file that would be
  // overwritten.
  repo.git('config', 'http.cookieFile', '/y')
  expect((await ops.fetch(repo.root)).stderr).toContain('(http.cookiefile)')
})

test('auto-fetch contacts only remotes that the user has used', async () => {
  const { repo, remote } = repoWithRemote()
  const dataFolder = tempFolder()
  // New operations for each call, so what is remembered must come from the data folder.
  const withMemory = () => createRemoteOps(resolveGitExe(), { usedRemotes: createUsedRemotes(dataFolder) })
  // Pushed by git directly, which doesn't count as a use.
  repo.git('push', '-u', 'origin', 'main')
  expect(await withMemory().fetchUsedRemotes(repo.root)).toBeNull()
  await withMemory().push(repo.root)
  expect(await withMemory().fetchUsedRemotes(join(repo.root, '.git/..'))).toMatchObject({ ok: true })

  const copy = repoAt(tempFolder())
  copy.git('clone', remote.root, '.')
  // The copy has the same remote address, but a use counts for the repository in which it
  // happened.
  expect(await withMemory().fetchUsedRemotes(copy.root)).toBeNull()
})

test('auto-fetch is remembered, and its fetches never overlap', async () => {
  useFakeTimers()
  // The string "true" is not a boolean, so it must load as false.
  const folder = tempFolder({ 'git-remote.json': '{"autoFetch":"true"}' })
  // The fetch never ends, so a second call within the three intervals would overlap with it.
  const fetch = vi.fn(() => new Promise<void>(() => {}))
  const autoFetch = startAutoFetch(folder, fetch)
  expect(autoFetch.load()).toEqual({ autoFetch: false })
  await autoFetch.save({ autoFetch: true })
  await vi.advanceTimersByTimeAsync(3 * AUTO_FETCH_INTERVAL_MS)
  expect([fetch.mock.calls.length, autoFetch.load()]).toEqual([1, { autoFetch: true }])
})

test('a push that was confirmed for another repository than the one shown now is refused', async () => {
  const [first, second] = [repoWithRemote().repo, repoWithRemote().repo]
  const host = testHost()
  let shown = first
  startGitRemoteService(host, {
    // Both callbacks read `shown` when called, so assigning it changes what source control shows.
    defaultRoot: async () => shown.root,
    getCurrentWorkspace: () => shown,
    onWorkTreeChanged() {},
    noteDeleted() {},
  })
  const { root } = (await host.request('gitremote:state')) as RemoteState
  shown = second
  const result = await host.request('gitremote:publish', { shown: root })
  expect(result).toMatchObject({ code: null, stderr: expect.stringContaining('source control now shows') })
  shown = first
  expect(await host.request('gitremote:publish', { shown: root })).toMatchObject({ ok: true })
})

test('publish accepts a folder only inside the workspace', async () => {
  const { repo } = repoWithRemote()
  const elsewhere = repoWithRemote().repo.root
  const host = testHost()
  startGitRemoteService(host, {
    // Source control shows a repository outside the workspace folder, so the test can tell whether
    // `root` or this default decides.
    defaultRoot: async () => elsewhere,
    getCurrentWorkspace: () => repo,
    onWorkTreeChanged() {},
    noteDeleted() {},
  })
  expect(await host.request('gitremote:publish', { root: elsewhere })).toMatchObject({
    ok: false,
    code: null,
  })
  await host.request('gitremote:publish', { root: repo.root })
  expect(repo.git('rev-parse', '--abbrev-ref', '@{upstream}')).toBe('origin/main\n')
  expect(host.pushes.at(-1)).toEqual(['gitremote:event', { type: 'published', root: repo.root, ok: true }])
})
