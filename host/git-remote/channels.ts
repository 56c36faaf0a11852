export interface RemoteCommit {
  /** Abbreviated. */
  oid: string
  message: string
  author: string
  /** ISO 8601. */
  date: string
}

/** How the current branch compares with its upstream. The fields after `upstream` are filled only if it has one. */
export interface RemoteState {
  /** False when git is not installed. */
  available: boolean
  /** What the user can do if git is not installed, or refuses to open the repository. */
  reason: string | null
  isRepo: boolean
  /** The repository's top folder; without a repository, the folder that was asked about. */
  root: string
  branch: string | null
  upstream: string | null
  remoteName: string | null
  /** Without user name and password. */
  remoteUrl: string | null
  ahead: number
  behind: number
  /** Newest first. Both lists are capped; the counts are not. */
  incoming: RemoteCommit[]
  outgoing: RemoteCommit[]
}

export type RemoteOp = 'fetch' | 'pull' | 'push' | 'publish'
export type RemoteFailureKind =
  'unavailable' | 'not-repo' | 'no-upstream' | 'diverged' | 'rejected' | 'no-remote' | 'error'

export interface RemoteOpResult {
  ok: boolean
  op: RemoteOp
  kind: RemoteFailureKind | null
  /** Null when the operation was refused before git ran; `stderr` then holds the reason. */
  code: number | null
  stdout: string
  stderr: string
  /** The name of the remote to which a branch was to be published. */
  remote?: string
  state: RemoteState
}

export interface RemoteSyncResult {
  ok: boolean
  stage: 'done' | 'failed'
  steps: { name: RemoteOp; ok: boolean }[]
  error: string | null
  stderr: string | null
  kind: RemoteFailureKind | null
  pull: RemoteOpResult
  /** Null when the pull failed. */
  push: RemoteOpResult | null
  state: RemoteState
}

export interface RemotePrefs {
  autoFetch: boolean
}

export type RemoteDoneType = 'fetched' | 'pulled' | 'pushed' | 'published' | 'synced'
/** `root` is that of the repository's `RemoteState`. */
export type GitRemoteEvent =
  | { type: 'progress'; root: string; op: RemoteOp; text: string }
  | { type: RemoteDoneType; root: string; ok: boolean }
  | { type: 'auto-fetched'; ok: boolean; at: string }
  | ({ type: 'prefs' } & RemotePrefs)

export interface RemoteRequest {
  /** The `root` of the state that the user saw. The request is refused if source control shows another one by now. */
  shown?: string
  /** The branch that the user saw. A pull, push or publish is refused if another one is checked out by now. */
  branch?: string | null
}

/** These work on the repository that source control shows. */
export interface GitRemoteRequests {
  'gitremote:state': () => RemoteState
  'gitremote:fetch': (request?: RemoteRequest) => RemoteOpResult
  'gitremote:pull': (request?: RemoteRequest) => RemoteOpResult
  'gitremote:push': (request?: RemoteRequest) => RemoteOpResult
  /** With `root`, a folder inside the workspace folder, it publishes that folder's repository instead. */
  'gitremote:publish': (request?: RemoteRequest & { root?: string }) => RemoteOpResult
  'gitremote:sync': (request?: RemoteRequest) => RemoteSyncResult
  'gitremote:prefs': () => RemotePrefs
  'gitremote:setAutoFetch': (enabled: boolean) => RemotePrefs
}

export interface GitRemotePushes {
  'gitremote:event': (event: GitRemoteEvent) => void
}
