import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { untrustedRepositoryText } from '../git/error-text'
import type { RemoteFailureKind, RemoteOp, RemoteOpResult, RemoteState, RemoteSyncResult } from './channels'
import { classify, LOG_FORMAT, nonEmptyLines, parseLog, withoutUserInfo } from './git-output'
import { type GitRunResult, runGit, runGitQuery } from './git-process'
import type { UsedRemotes } from './used-remotes'

export type RemoteOps = ReturnType<typeof createRemoteOps>

interface Dependencies {
  /** Receives the operation's output as it arrives, but not that of the queries before and after it. */
  onProgress?(op: RemoteOp, text: string): void
  /** Learns which remotes an operation has reached. */
  usedRemotes?: UsedRemotes
  /** The top folder of the only repository that may be changed. */
  expectedRoot?: string
  /**
   * Runs the part of a pull that changes files, which must not be interrupted. Saves have to wait only until `work` calls
   * `onFilesChanged`: the repository's hooks run after that, and may take minutes.
   */
  changeFiles?(work: (onFilesChanged?: () => void) => Promise<GitRunResult>): Promise<GitRunResult>
}

type RunGit = (args: string[], timeoutMs?: number) => Promise<GitRunResult>

const STATE_TIMEOUT_MS = 15_000
const NETWORK_TIMEOUT_MS = 5 * 60_000
/** Only for a hook or filter that hangs: killing git here leaves the files half changed. */
const CHANGE_TIMEOUT_MS = 60 * 60_000
const HEAD_POLL_MS = 500
const LOG_CAP = 50
const PULL_COMMAND = ['pull', '--ff-only']
const fetchCommand = (remoteName: string) => ['fetch', '--prune', '--', remoteName]
const UNAVAILABLE_REASON =
  'git.exe not found — install Git for Windows (or put git.exe on PATH) to enable fetch/pull/push. Local source control is unaffected.'

/** Remote operations through the system's git. None of them rejects: every failure is a result. */
export function createRemoteOps(
  gitExe: string | null,
  { onProgress, usedRemotes, expectedRoot, changeFiles = (work) => work() }: Dependencies = {},
) {
  const pull = (folder: string) => run('pull', folder, pullInSteps)
  const push = (folder: string) => run('push', folder, async (_root, git) => git(['push']))
  const fetch = (folder: string) =>
    run('fetch', folder, async (root, git) => {
      const { remoteName } = await stateOfRoot(root)
      return git(remoteName ? fetchCommand(remoteName) : ['fetch', '--all', '--prune'])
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
      return areUsed ? fetch(root) : null
    },

    async sync(folder: string): Promise<RemoteSyncResult> {
      const pulled = await pull(folder)
      const pushed = pulled.ok ? await push(folder) : null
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
    work: (root: string, git: RunGit) => Promise<GitRunResult | RemoteOpResult>,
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
    const result = await work(root, (args, timeoutMs = NETWORK_TIMEOUT_MS) =>
      runGit(gitExe, ['-C', root, ...args], timeoutMs, (text) => onProgress?.(op, text)),
    )
    if ('op' in result) return result
    const ok = result.code === 0
    const state = await stateOfRoot(root)
    if (ok && usedRemotes)
      await usedRemotes.add(root, await remoteAddresses(root, state, op)).catch(reportUnexpected)
    return { ok, op, kind: ok ? null : classify(op, result.stderr), ...result, state }
  }

  /** Downloads first, so that saves and quitting wait only for the files, not for a server that doesn't respond. */
  async function pullInSteps(root: string, git: RunGit): Promise<GitRunResult> {
    const { branch, remoteName } = await stateOfRoot(root)
    const merged = branch && (await query(root, ['config', '--get', `branch.${branch}.merge`]))
    const fetched = merged && (await git(remoteName ? fetchCommand(remoteName) : ['fetch']))
    if (fetched && fetched.code !== 0) return fetched
    const target = fetched && (await fetchedBranch(root))
    // Git's own pull reports why there is nothing to merge: for example, the server has deleted the branch.
    if (!target) return git(PULL_COMMAND)
    return changeFiles((onFilesChanged) => {
      const merging = git(['merge', '--ff-only', target], CHANGE_TIMEOUT_MS)
      if (onFilesChanged) whenMerged(root, target, merging).then(onFilesChanged).catch(reportUnexpected)
      return merging
    })
  }

  /** Git moves HEAD to the target after it has written the files. */
  async function whenMerged(root: string, target: string, merging: Promise<GitRunResult>) {
    const commit = await query(root, ['rev-parse', target])
    while (!(await Promise.race([merging, delay(HEAD_POLL_MS, null)])))
      if ((await query(root, ['rev-parse', 'HEAD'])) === commit) return
  }

  /** Returns the name of what the last fetch has got for the current branch, or null. */
  async function fetchedBranch(root: string): Promise<string | null> {
    if (await query(root, ['rev-parse', '--verify', '--quiet', '@{upstream}'])) return '@{upstream}'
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

  async function publishBranch(root: string, git: RunGit) {
    const state = await stateOfRoot(root)
    if (!state.branch)
      return refusal(
        'publish',
        'error',
        'no current branch (detached HEAD or unborn) — nothing to publish',
        state,
      )
    const remotes = await remoteNames(root)
    const remote = remotes.includes('origin') ? 'origin' : remotes[0]
    if (!remote) {
      const reason = 'no remotes configured — add one first (git remote add origin <url>) in a terminal'
      return refusal('publish', 'no-remote', reason, state)
    }
    // The full name keeps a branch such as "+main" from being read as a forced push.
    return git(['push', '-u', '--', remote, `refs/heads/${state.branch}`])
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
    return {
      root: (code === 0 && stdout.trim()) || null,
      reason: untrusted ? untrustedRepositoryText(untrusted) : null,
    }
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
