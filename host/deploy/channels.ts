import type { IpcResult } from '@tarn-forge/common/ipc-result'
import type { LastDeployAnchor } from '../deploy-ledger/channels'

export type { LastDeployAnchor }

export interface PipelineState {
  /** "idle", the name of the running stage, or at the end "done", "failed" or "cancelled". */
  stage: string
  /** Null before the first run. */
  module: string | null
  /** Why the run failed or, for a cancelled one, that its server operation continues. */
  error: string | null
  /** The stages that have ended, in order. */
  steps: { name: string; ok: boolean }[]
}

export type DbSyncMode = 'None' | 'Module' | 'Full'

export interface DeployOptions {
  /** The cloud-side sync of a UDE deploy. A OneBox deploy always syncs fully. */
  dbSync?: DbSyncMode
  incremental?: true
}

export interface DeployUnavailableResult {
  stage: 'unavailable'
  unavailable: true
  reason: 'incremental-sync-params-unpublished'
  error: string
  fallback: string
}

export interface DeploySyncReply {
  stage: 'done' | 'detached' | 'failed'
  error: string | null
}

export interface LastDeployQuery {
  model: string
  /** Defaults to the active environment, and `configId` to the active metadata configuration. */
  envUrl?: string
  configId?: string | null
  /** Null keeps only deploys made without a project; absent keeps all. */
  project?: string | null
}

/** Options for deploying to a UDE environment; absent means off. */
export interface UdeOptions {
  autoDownloadLogsOnFailure?: boolean
  autoSetupOnFirstRun?: boolean
  suppressExplorerWhileDeploying?: boolean
}

export interface DeployRequests {
  /** The state of the pipeline that serves the active profile. */
  'deploy:state': () => PipelineState
  /** Responds when the run has ended and is in the ledger, or at once if it is refused as busy. */
  'deploy:run': (module: string, options?: DeployOptions) => PipelineState | DeployUnavailableResult
  'deploy:sync': (model: string) => DeploySyncReply
  /** Cancels both pipelines and the sync, and kills their tools. It doesn't cancel a build. */
  'deploy:cancel': () => void
  'deploy:last-deploy': (query: LastDeployQuery) => IpcResult<{ last: LastDeployAnchor | null }>
  'deploy:ude-options': () => IpcResult<{ options: UdeOptions }>
  /** Replaces all options. */
  'deploy:set-ude-options': (options: UdeOptions) => IpcResult
}
export interface DeployPushes {
  'deploy:state': (state: PipelineState) => void
}
