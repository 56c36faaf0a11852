import { readFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { createKeyedTaskQueue } from '@tarn-forge/common/task-queue'
import { isSameFolder } from '../disk/inside'
import { FOREIGN_FILES_TEXT, otherBranchText, untrustedRepositoryText } from '../git/error-text'
import { findRepo } from '../git/find-repo'
import type { RemoteFailureKind, RemoteOp, RemoteOpResult, RemoteState, RemoteSyncResult } from './channels'
import { classify, LOG_FORMAT, nonEmptyLines, parseLog, withoutUserInfo } from './git-output'
import { type GitRunResult, runGit, runGitQuery } from './git-process'
import { findUnsafeSettings, LIST_SETTINGS, parseSettings } from './own-settings'
import type { UsedRemotes } from './used-remotes'

export type RemoteOps = ReturnType<typeof createRemoteOps>

interface Dependencies {
  /** Receives the operation's output as it arrives, but not that of the queries before and after it. */
  onProgress?(op: RemoteOp, text: string, root: string): void
  /** Learns which remotes an operation has reached. */
  usedRemotes?: UsedRemotes
  /** The top folder of the only repository that may be changed. */
  expectedRoot?: string
  /** The only branch that may be pulled, pushed or published. Defaults to the one at the start of the operation. */
  expectedBranch?: string | null
  /**
   * Runs the part of a pull that changes files, which must not be interrupted. Saves have to wait only until `work` calls
   * `onFilesChanged`: the repository's hooks run after that, and may take minutes.
   */
  changeFiles?(work: (onFilesChanged?: () => void) => Promise<Outcome>): Promise<Outcome>
  /** Called after a pull with the files that it should have deleted. After a failure, they can still exist. */
  onFilesRemoved?(paths: string[]): void
}

type RunGit = (args: string[], silenceMs?: number) => Promise<GitRunResult>
type Outcome = (GitRunResult & Pick<RemoteOpResult, 'remote'>) | RemoteOpResult

interface Target {
  root: string
  /** Null on a detached HEAD. */
  branch: string | null
  git: RunGit
}

// Git is killed after these times without any output.
const STATE_TIMEOUT_MS = 15_000
const NETWORK_TIMEOUT_MS = 5 * 60_000
/** The user's own operations wait for an automatic fetch. */
const UNATTENDED_TIMEOUT_MS = 30_000
/** Only for a hook or filter that hangs: killing git here leaves the files half changed. */
const CHANGE_TIMEOUT_MS = 60 * 60_000
const HEAD_POLL_MS = 500
const LOG_CAP = 50
/** With few objects, git would unpack them while they arrive, which shows no progress however large they are. */
const SHOW_ALL_PROGRESS = ['-c', 'fetch.unpackLimit=1']
const FETCH = [...SHOW_ALL_PROGRESS, 'fetch', '--progress']
const PULL = [...SHOW_ALL_PROGRESS, 'pull', '--progress', '--ff-only']
const fetchCommand = (remoteName: string) => [...FETCH, '--prune', '--', remoteName]
const UNAVAILABLE_REASON =
  'git.exe not found — install Git for Windows (or put git.exe on PATH) to enable fetch/pull/push. Local source control is unaffected.'

/** By git directory, which linked work trees share: operations at the same time would fail to lock its references. */
const enqueue = createKeyedTaskQueue<string>()
const busyDirectories = new Set<string>()

/** Remote operations through the system's git. None of them rejects: every failure is a result. */
export function createRemoteOps(
  gitExe: string | null,
  {
    onProgress,
    usedRemotes,
    expectedRoot,
    expectedBranch,
    changeFiles = (work) => work(),
    onFilesRemoved,
  }: Dependencies = {},
) {
  const pull = (folder: string, branch = expectedBranch) => run('pull', folder, pullInSteps, branch)
  const push = (folder: string, branch = expectedBranch) =>
    run('push', folder, ({ git }) => git(['push', '--progress']), branch)
  const fetch = (folder: string, silenceMs?: number) =>
    run('fetch', folder, async ({ root, git }) => {
      const { remoteName } = await stateOfRoot(root)
      const names = remoteName ? [remoteName] : await remotesToFetch(root)
      const results: GitRunResult[] = []
      for (const name of names) results.push(await git(fetchCommand(name), silenceMs))
      return {
        code: results.find(({ code }) => code !== 0)?.code ?? 0,
        stdout: results.map(({ stdout }) => stdout).join(''),
        stderr: results.map(({ stderr }) => stderr).join(''),
      }
    })

  return {
    remoteState,
    pull,
    push,
    fetch,
    publish: (folder: string) => run('publish', folder, publishBranch),

    /**
     * Fetches without having been asked to. That may run programs which the repository's settings name, so it returns
     * null and does nothing unless the user has used these remotes of this repository before.
     */
    async fetchUsedRemotes(folder: string): Promise<RemoteOpResult | null> {
      const { root } = await findRoot(folder)
      if (!root) return fetch(folder)
      const addresses = await remoteAddresses(root, await stateOfRoot(root), 'fetch')
      const areUsed = addresses.length > 0 && addresses.every((address) => usedRemotes?.has(root, address))
      return areUsed ? fetch(root, UNATTENDED_TIMEOUT_MS) : null
    },

    async sync(folder: string): Promise<RemoteSyncResult> {
      const { branch } = expectedBranch === undefined ? await remoteState(folder) : { branch: expectedBranch }
      const pulled = await pull(folder, branch)
      const pushed = pulled.ok ? await push(folder, branch) : null
      const { ok, op, kind, stderr, state } = pushed ?? pulled
      return {
        ok,
        stage: ok ? 'done' : 'failed',
        steps: (pushed ? [pulled, pushed] : [pulled]).map((step) => ({ name: step.op, ok: step.ok })),
        error: ok ? null : `${op} failed (${kind})`,
        stderr: ok ? null : stderr,
        kind,
        pull: pulled,
        push: pushed,
        state,
      }
    },
  }

  /** `work` runs git, or returns a refusal. */
  async function run(
    op: RemoteOp,
    folder: string,
    work: (target: Target) => Promise<Outcome>,
    givenBranch?: string | null,
  ): Promise<RemoteOpResult> {
    if (!gitExe) return refusal(op, 'unavailable', UNAVAILABLE_REASON, unavailableState(folder))
    const { root, reason } = await findRoot(folder)
    if (!root) {
      const text = reason ?? `${folder} is not inside a git repository`
      return refusal(op, 'not-repo', text, { ...emptyState(folder), reason })
    }
    if (expectedRoot && root !== expectedRoot) {
      const text = `nothing was changed: source control now shows ${root}`
      return refusal(op, 'error', text, await stateOfRoot(root))
    }
    const branch = givenBranch === undefined ? await currentBranch(root) : givenBranch
    const git: RunGit = (args, silenceMs = NETWORK_TIMEOUT_MS) =>
      runGit(gitExe, ['-C', root, ...args], silenceMs, (text) => onProgress?.(op, text, root))
    const directory = resolve(root, (await query(root, ['rev-parse', '--git-common-dir'])) ?? '.git')
    if (busyDirectories.has(directory)) onProgress?.(op, `${op}: waiting for another operation…`, root)

    return enqueue(directory, async () => {
      busyDirectories.add(directory)
      try {
        const refused =
          (await refuseUnsafeSettings(op, root)) ??
          (op === 'fetch' ? null : await refuseOtherBranch(op, root, branch))
        const result = refused ?? (await work({ root, branch, git }))
        if ('op' in result) return result
        const ok = result.code === 0
        const state = await stateOfRoot(root)
        if (ok && usedRemotes && state.branch === branch)
          await usedRemotes.add(root, await remoteAddresses(root, state, op)).catch(reportUnexpected)
        return { ok, op, kind: ok ? null : classify(op, result.stderr), ...result, state }
      } finally {
        busyDirectories.delete(directory)
      }
    })
  }

  async function refuseUnsafeSettings(op: RemoteOp, root: string) {
    const text = findUnsafeSettings(parseSettings((await query(root, LIST_SETTINGS)) ?? ''), root)
    return text === null ? null : refusal(op, 'error', text, await stateOfRoot(root))
  }

  /** Git works on the branch that is checked out, so ask this just before each command that merges or pushes. */
  async function refuseOtherBranch(op: RemoteOp, root: string, branch: string | null) {
    const current = await currentBranch(root)
    if (current === branch) return null
    const text = otherBranchText(op === 'pull' ? 'merged' : 'pushed', current, branch)
    return refusal(op, 'error', text, await stateOfRoot(root))
  }

  /** Downloads first, so that saves and quitting wait only for the files, not for a server that doesn't respond. */
  async function pullInSteps({ root, branch, git }: Target): Promise<Outcome> {
    const { remoteName } = await stateOfRoot(root)
    const merged = branch && (await query(root, ['config', '--get', `branch.${branch}.merge`]))
    const fetched = merged && (await git(remoteName ? fetchCommand(remoteName) : FETCH))
    if (fetched && fetched.code !== 0) return fetched
    const target = fetched && (await fetchedBranch(root, branch))
    // Git's own pull reports why there is nothing to merge: for example, the server has deleted the branch.
    if (!target) return (await refuseOtherBranch('pull', root, branch)) ?? git(PULL)
    return changeFiles(async (onFilesChanged) => {
      const refused = await refuseOtherBranch('pull', root, branch)
      if (refused) return refused
      const removed = onFilesRemoved && (await filesMissingFrom(root, target))
      const merging = git(['merge', '--progress', '--ff-only', target], CHANGE_TIMEOUT_MS)
      if (onFilesChanged) whenMerged(root, target, merging).then(onFilesChanged).catch(reportUnexpected)
      return merging.finally(() => removed && onFilesRemoved(removed))
    })
  }

  /** Returns the files that HEAD has, but not the target. */
  async function filesMissingFrom(root: string, target: string) {
    const output = await query(root, [
      'diff',
      '--name-only',
      '--no-renames',
      '--diff-filter=D',
      '-z',
      'HEAD',
      target,
    ])
    return (output ?? '').split('\0').flatMap((path) => (path ? join(root, path) : []))
  }

  /** Git moves HEAD to the target after it has written the files. */
  async function whenMerged(root: string, target: string, merging: Promise<GitRunResult>) {
    const commit = await query(root, ['rev-parse', target])
    while (!(await Promise.race([merging, delay(HEAD_POLL_MS, null)])))
      if ((await query(root, ['rev-parse', 'HEAD'])) === commit) return
  }

  /** Returns the name of what the last fetch has got for the branch, or null. */
  async function fetchedBranch(root: string, branch: string): Promise<string | null> {
    const upstream = await query(root, ['for-each-ref', '--format=%(upstream)', `refs/heads/${branch}`])
    if (upstream && (await query(root, ['rev-parse', '--verify', '--quiet', upstream]))) return upstream
    // A remote that is only an address has no tracking branches.
    const path = await query(root, ['rev-parse', '--git-path', 'FETCH_HEAD'])
    const text = path && (await readFile(resolve(root, path), 'utf8').catch(() => null))
    return text && /^\w+\t\t/m.test(text) ? 'FETCH_HEAD' : null
  }

  /** Returns the addresses of the remotes that the operation contacts, without user names and passwords. */
  async function remoteAddresses(root: string, { branch, remoteName }: RemoteState, op: RemoteOp) {
    let names = remoteName ? [remoteName] : await remoteNames(root)
    if (op === 'push') {
      const pushRemote = ['for-each-ref', '--format=%(push:remotename)', `refs/heads/${branch}`]
      names = nonEmptyLines((await query(root, pushRemote)) ?? '')
    }
    const addresses = await Promise.all(names.map((name) => readRemoteUrl(root, name)))
    return addresses.filter((address) => address !== null)
  }

  async function remoteNames(root: string) {
    return nonEmptyLines((await query(root, ['remote'])) ?? '')
  }

  /** Returns the remotes of `fetch --all`, which itself can't show progress. */
  async function remotesToFetch(root: string) {
    const pattern = '^remote\\..*\\.skip(fetchall|defaultupdate)$'
    const settings = (await query(root, ['config', '--type=bool', '--get-regexp', pattern])) ?? ''
    const skipped = nonEmptyLines(settings).map((line) => /^remote\.(.*)\.\w+ true$/.exec(line)?.[1])
    return (await remoteNames(root)).filter((name) => !skipped.includes(name))
  }

  async function publishBranch({ root, branch, git }: Target) {
    const state = await stateOfRoot(root)
    if (!branch) {
      const reason = 'no current branch (detached HEAD or unborn) — nothing to publish'
      return refusal('publish', 'error', reason, state)
    }
    const remotes = await remoteNames(root)
    const remote = remotes.includes('origin') ? 'origin' : remotes[0]
    if (!remote) {
      const reason = `no remotes configured — add one first, in the terminal: git -C "${root}" remote add origin <url>`
      return refusal('publish', 'no-remote', reason, state)
    }
    // The full name keeps a branch such as "+main" from being read as a forced push.
    return { ...(await git(['push', '--progress', '-u', '--', remote, `refs/heads/${branch}`])), remote }
  }

  async function remoteState(folder: string): Promise<RemoteState> {
    if (!gitExe) return unavailableState(folder)
    const { root, reason } = await findRoot(folder)
    return root ? stateOfRoot(root) : { ...emptyState(folder), reason }
  }

  async function stateOfRoot(root: string): Promise<RemoteState> {
    const branch = await currentBranch(root)
    const upstream = await query(root, ['rev-parse', '--abbrev-ref', '--symbolic-full-name', '@{upstream}'])
    const state = { ...emptyState(root), isRepo: true, branch, upstream }
    if (!branch || !upstream) return state

    const configured = await query(root, ['config', '--get', `branch.${branch}.remote`])
    const remoteName = configured ?? (upstream.split('/')[0] || null)
    const remoteUrl = remoteName && (await readRemoteUrl(root, remoteName))
    const counts = await query(root, ['rev-list', '--left-right', '--count', 'HEAD...@{upstream}'])
    const [, ahead = 0, behind = 0] = /^(\d+)\s+(\d+)$/.exec(counts ?? '') ?? []
    return {
      ...state,
      remoteName,
      remoteUrl,
      ahead: Number(ahead),
      behind: Number(behind),
      incoming: await logRange(root, 'HEAD..@{upstream}'),
      outgoing: await logRange(root, '@{upstream}..HEAD'),
    }
  }

  async function currentBranch(root: string) {
    const name = await query(root, ['symbolic-ref', '--quiet', '--short', 'HEAD'])
    // When a tag has the same name, the short form is "heads/<name>".
    if (!name?.startsWith('heads/')) return name
    return (await query(root, ['symbolic-ref', '--quiet', 'HEAD']))?.slice('refs/heads/'.length) ?? null
  }

  async function readRemoteUrl(root: string, remote: string) {
    const address = await query(root, ['remote', 'get-url', '--', remote])
    return address && withoutUserInfo(address)
  }

  async function logRange(root: string, range: string) {
    return parseLog((await query(root, ['log', LOG_FORMAT, '-n', String(LOG_CAP), range])) ?? '')
  }

  /** Returns the top folder of the repository, or null; then `reason` is set if git refuses to open it. */
  async function findRoot(folder: string): Promise<{ root: string | null; reason: string | null }> {
    // Git would take an empty folder for its working directory.
    if (!gitExe || !folder) return { root: null, reason: null }
    const { code, stdout, stderr } = await runQuery(gitExe, folder, ['rev-parse', '--show-toplevel'])
    const untrusted = /dubious ownership in repository at '(.+)'/.exec(stderr)?.[1]
    if (untrusted) return { root: null, reason: untrustedRepositoryText(untrusted) }
    const root = (code === 0 && stdout.trim()) || null
    const top = root && (await findRepo(folder))
    // Git would work on the repository of that other folder.
    if (top && !(await isSameFolder(top, root))) return { root: null, reason: FOREIGN_FILES_TEXT }
    return { root, reason: null }
  }

  /** Returns the trimmed output, or null if there is none or git failed. */
  async function query(folder: string, args: string[]) {
    if (!gitExe) return null
    const { code, stdout } = await runQuery(gitExe, folder, args)
    return (code === 0 && stdout.trim()) || null
  }

  function runQuery(exe: string, folder: string, args: string[]) {
    return runGitQuery(exe, ['-C', folder, ...args], STATE_TIMEOUT_MS)
  }
}

/** The result of an operation that was refused before its network command ran. */
export function refusal(
  op: RemoteOp,
  kind: RemoteFailureKind,
  reason: string,
  state: RemoteState,
): RemoteOpResult {
  return { ok: false, op, kind, code: null, stdout: '', stderr: reason, state }
}

export function emptyState(root: string): RemoteState {
  return {
    available: true,
    reason: null,
    isRepo: false,
    root,
    branch: null,
    upstream: null,
    remoteName: null,
    remoteUrl: null,
    ahead: 0,
    behind: 0,
    incoming: [],
    outgoing: [],
  }
}

function unavailableState(folder: string): RemoteState {
  return { ...emptyState(folder), available: false, reason: UNAVAILABLE_REASON }
}
