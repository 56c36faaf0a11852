import type { IpcResult } from '@tarn-forge/common/ipc-result'

/** "interrupted" means that the application ended before the deploy did. */
export type DeployOutcome = 'succeeded' | 'failed' | 'cancelled' | 'detached' | 'interrupted'
export type DeployPipelineType = 'onebox' | 'ude'

export interface DeployStageRecord {
  name: string
  outcome: string
  durationMs?: number
  detail?: string
}

/** The last successful deploy of a model to an environment. */
export interface LastDeployAnchor {
  ts: string
  packageHash: string | null
  correlationIds: string[]
  opId: string | null
  dbSyncMode: string | null
  modules: string[]
}

export interface DeployHistoryQuery {
  offset?: number
  limit?: number
  model?: string
}

export interface DeployHistoryRun {
  model: string
  /** The environment's name if one was recorded, else its URL. */
  environment: string
  envUrl: string
  configId: string | null
  pipelineType: DeployPipelineType | 'unknown'
  started: string
  durationMs: number | null
  /** "running" or a `DeployOutcome`, unless the ledger was edited by hand. */
  outcome: string
  opId: string | null
  correlationIds: string[]
  stages: DeployStageRecord[]
  error: string | null
  modules: string[]
  project?: string
}

export interface DeployHistoryPage {
  /** Newest first. */
  runs: DeployHistoryRun[]
  total: number
  offset: number
  limit: number
}

export interface DeployLedgerPushes {
  /** A deploy was recorded, at its start or its end. */
  'deployLedger:changed': () => void
}

export interface DeployLedgerRequests {
  'deployLedger:list': (query?: DeployHistoryQuery | null) => DeployHistoryPage
  'deployLedger:reveal': () => IpcResult
}
