/*
 * Tries out source control on throwaway repositories: local changes through the git service, and
 * remote operations against a bare repository in the same temporary folder. Both runs first
 * collect what they observe into a record, then let a judge turn it into verdicts to print. A step
 * that throws ends its run with an ERROR line, whereas a step that finishes with the wrong result
 * leads to a FAIL.
 */
import { existsSync } from 'node:fs'
import { appendFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { readTextIfExists } from '../disk/regular-file'
import { createGitService } from '../git/git-service'
import type { RemoteOpResult } from '../git-remote/channels'
import { resolveGitExe, runGit } from '../git-remote/git-process'
import { createRemoteOps } from '../git-remote/remote-ops'
import type { SelfTestContext } from './context'
import type { SourceControlProbes } from './records/source-control'
import { probeRunner } from './run-probe'
import {
  judgeGitLocal,
  judgeGitRemoteBridge,
  judgeRoundTrip,
  type RoundTripRecord,
} from './source-control-judges'
import { withTempFolder } from './temp-folder'
import { printVerdicts, reportingErrors, skip } from './verdict'

/**
 * Asks for callGit alone, so that a test can pass a faulty one without having a window.
 */
type LocalGitContext = Pick<SelfTestContext, 'callGit'>

const FIXTURE_COMMAND_TIMEOUT_MS = 30_000
/**
 * Gives commits in the clones an identity and turns signing off, so that they don't depend on the
 * user's git configuration.
 */
const CLONE_CONFIG = ['user.name=Self-test', 'user.email=selftest@localhost', 'commit.gpgsign=false']

/** Checks the bridge and the view, then publishes, fetches, pulls and pushes against a local bare repository. */
export function runGitRemoteSelfTest({ window }: SelfTestContext): Promise<void> {
  return reportingErrors('git-remote', async () => {
    printVerdicts(judgeGitRemoteBridge(await probeRunner<SourceControlProbes>(window)('gitRemoteProbe')))
    const gitExe = resolveGitExe()
    // The bridge verdicts are already printed at this point, so a machine without git loses just
    // the round trip.
    if (!gitExe) return printVerdicts([skip('git-remote round-trip — git.exe not found')])
    await withTempFolder('gitremote', async (folder) => {
      printVerdicts([judgeRoundTrip(await runRoundTrip(gitExe, folder))])
    })
  })
}

/** Changes two files, commits one and discards the other. */
export function runGitLocalSelfTest({ callGit }: LocalGitContext): Promise<void> {
  return reportingErrors('git-local', () =>
    withTempFolder('gitlocal', async (top) => {
      const [a, b] = [join(top, 'a.txt'), join(top, 'b.txt')]
      await callGit('init', { top, seedGitignore: false, initialCommit: false, author: {} })
      // With the usual Windows configuration, the discard would write the file back with CRLF.
      await appendFile(join(top, '.git', 'config'), '[core]\n\tautocrlf = false\n')
      await writeFile(a, 'alpha\n')
      await writeFile(b, 'beta\n')
      // Both files need a committed baseline. Without it they would be untracked, and the discard
      // of b.txt would have no earlier text to bring back.
      await callGit('stageAll', { top })
      await callGit('commit', { top, message: 'baseline', author: {} })
      await writeFile(a, 'alpha v2\n')
      await writeFile(b, 'beta v2\n')

      const git = createGitService(callGit)
      // The properties are evaluated from top to bottom, so their order is the order of the steps.
      // The status in `before` falls between staging and commit, and both files are read after the
      // discard. Moving a property changes what is tested.
      const verdict = judgeGitLocal({
        staged: await git.gitStage(['a.txt'], top),
        before: await git.gitStatus(top),
        commit: await git.gitCommitStaged('second', top),
        after: await git.gitStatus(top),
        discarded: await git.gitDiscard(['b.txt'], top),
        aKept: readTextIfExists(a) === 'alpha v2\n',
        bReverted: readTextIfExists(b) === 'beta\n',
        final: await git.gitStatus(top),
      })
      printVerdicts([verdict])
    }),
  )
}

/**
 * Plays two users with the clones workA and workB. The states are those of workA, each read right
 * after the step that it documents, so a state read later would describe another step.
 */
async function runRoundTrip(gitExe: string, folder: string): Promise<RoundTripRecord> {
  const ops = createRemoteOps(gitExe)
  const fixture = await createRemoteFixture(gitExe, folder)

  const workA = await fixture.clone('workA')
  await fixture.commit(workA, 'a.txt', 'one\n', 'a1')
  requireOk('publish', await ops.publish(workA))
  const published = await ops.remoteState(workA)

  // Cloned after the publish, so workB starts from commit a1 and its push adds b1 on top without a
  // conflict.
  const workB = await fixture.clone('workB')
  await fixture.commit(workB, 'b.txt', 'two\n', 'b1')
  requireOk('push', await ops.push(workB))
  // The bare repository already has b1, but workA hasn't fetched it. Its state should therefore
  // still be level here.
  const unfetched = await ops.remoteState(workA)

  requireOk('fetch', await ops.fetch(workA))
  const fetched = await ops.remoteState(workA)

  // workA has no commit of its own yet, so the pull can fast-forward to b1. The commit a2 has to
  // come after it.
  requireOk('pull', await ops.pull(workA))
  const pulled = await ops.remoteState(workA)
  const pulledFileExists = existsSync(join(workA, 'b.txt'))

  await fixture.commit(workA, 'a2.txt', 'three\n', 'a2')
  const committed = await ops.remoteState(workA)

  requireOk('push2', await ops.push(workA))
  const pushed = await ops.remoteState(workA)
  return { published, unfetched, fetched, pulled, pulledFileExists, committed, pushed }
}

/** Creates a bare repository in the folder. Its clones are created beside it. */
async function createRemoteFixture(gitExe: string, folder: string) {
  // Throws on a non-zero exit code, because the states recorded after a failed fixture command
  // would mean nothing.
  async function git(cwd: string, ...args: string[]) {
    const { code, stderr } = await runGit(gitExe, ['-C', cwd, ...args], FIXTURE_COMMAND_TIMEOUT_MS)
    if (code !== 0) throw new Error(`git ${args.join(' ')} failed: ${stderr}`)
  }

  const remote = join(folder, 'remote.git')
  // Naming the branch keeps the fixture independent of the machine's init.defaultBranch setting.
  await git(folder, 'init', '--bare', '-b', 'main', remote)
  return {
    async clone(name: string) {
      // Puts --config before each entry, as in "--config user.name=Self-test". Git stores these in
      // the new clone, so later commits there use them too. The relative name resolves against the
      // folder given with -C, which matches the path returned below.
      await git(folder, 'clone', ...CLONE_CONFIG.flatMap((entry) => ['--config', entry]), remote, name)
      return join(folder, name)
    },
    async commit(clone: string, file: string, text: string, message: string) {
      await writeFile(join(clone, file), text)
      await git(clone, 'add', file)
      await git(clone, 'commit', '-m', message)
    },
  }
}

/**
 * Turns a failed remote operation into an exception, which skips the remaining steps and the
 * judge.
 */
function requireOk(step: string, { ok, stderr }: RemoteOpResult) {
  if (!ok) throw new Error(`${step} failed: ${stderr}`)
}
