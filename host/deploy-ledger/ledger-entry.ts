import { isNonEmptyString, isRecord } from '@tarn-forge/common/type-guards'
import type { DeployOutcome, DeployPipelineType, DeployStageRecord, LastDeployAnchor } from './channels'

const DEPLOY_LEDGER_HISTORY_CAP = 20

export interface DeployLedgerKey {
  envUrl: string
  configId: string | null
  model: string
}

export interface DeployHistoryRecord {
  /** When the deploy ended or, while it runs, began. */
  ts: string
  /** While the deploy runs: its outcome if it is never recorded again. The same holds for `error`. */
  outcome: DeployOutcome
  /** The process that runs the deploy. */
  processId?: number
  project?: string
  opId?: string | null
  correlationIds?: string[]
  dbSyncMode?: string | null
  modules?: string[]
  packageHash?: string | null
  error?: string | null
  pipelineType?: DeployPipelineType
  envName?: string
  durationMs?: number
  stages?: DeployStageRecord[]
}

export interface DeployRunRecord extends DeployLedgerKey, Omit<DeployHistoryRecord, 'ts' | 'project'> {
  /** Defaults to now. */
  ts?: string
  /** The project that was active when the deploy began. */
  project?: string | null
}

export interface DeployLedgerEntry extends DeployLedgerKey {
  lastSuccessfulDeploy: string | null
  lastPackageHash: string | null
  lastDbSyncMode: string | null
  lastCorrelationIds: string[]
  lastOpId: string | null
  modules: string[]
  /** Oldest first. */
  history: DeployHistoryRecord[]
}

/** A string selects that project's records, null those without a project, and undefined all. */
export interface ProjectFilter {
  project?: string | null
}

export function normalizeEnvUrl(url: string): string {
  return url.trim().replace(/\/+$/, '').toLowerCase()
}

export function normalizeModelKey(model: string): string {
  return model.trim().toLowerCase()
}

export function ledgerKeyString({ envUrl, configId, model }: DeployLedgerKey): string {
  return [normalizeEnvUrl(envUrl), configId ?? '', normalizeModelKey(model)].join('\u0001')
}

/** Returns the key's entry with the run in its history, in place of what was recorded while it ran. */
export function withRun(existing: DeployLedgerEntry | undefined, run: DeployRunRecord): DeployLedgerEntry {
  const entry = existing ?? emptyEntry(run)
  const record = toHistoryRecord(run)
  const others = recordsOf(entry).filter(({ processId, opId }) => !processId || opId !== record.opId)
  return {
    ...entry,
    ...(record.outcome === 'succeeded' && {
      lastSuccessfulDeploy: record.ts,
      lastPackageHash: record.packageHash ?? entry.lastPackageHash,
    }),
    lastDbSyncMode: record.dbSyncMode ?? entry.lastDbSyncMode,
    lastCorrelationIds: record.correlationIds ?? entry.lastCorrelationIds,
    lastOpId: record.opId || entry.lastOpId,
    modules: record.modules ?? entry.modules,
    history: [...others, record].slice(-DEPLOY_LEDGER_HISTORY_CAP),
  }
}

export function recordsOf(entry: DeployLedgerEntry, { project }: ProjectFilter = {}): DeployHistoryRecord[] {
  // A ledger that was edited by hand can hold anything.
  const records = entry.history.filter((record) => isRecord(record))
  return project === undefined
    ? records
    : records.filter((record) => projectKeyEquals(record.project, project))
}

export function anchorOf(entry: DeployLedgerEntry, filter: ProjectFilter = {}): LastDeployAnchor | null {
  if (filter.project !== undefined) {
    const success = recordsOf(entry, filter).findLast(({ outcome }) => outcome === 'succeeded')
    return success ? toAnchor(success) : null
  }
  if (!entry.lastSuccessfulDeploy) return null
  return toAnchor({
    ts: entry.lastSuccessfulDeploy,
    packageHash: entry.lastPackageHash,
    correlationIds: entry.lastCorrelationIds,
    opId: entry.lastOpId,
    dbSyncMode: entry.lastDbSyncMode,
    modules: entry.modules,
  })
}

/** Keeps the stages that have a name, and of each only its valid fields. */
export function sanitizeStages(stages: unknown): DeployStageRecord[] {
  if (!Array.isArray(stages)) return []
  return stages.filter(isRecord).flatMap(({ name, outcome, durationMs, detail }) => {
    if (typeof name !== 'string' || name.trim() === '') return []
    return {
      name: name.trim(),
      outcome: isNonEmptyString(outcome) ? outcome : 'unknown',
      durationMs: finiteNumber(durationMs),
      detail: isNonEmptyString(detail) ? detail : undefined,
    }
  })
}

export function finiteNumber(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

function normalizeProjectKey(project: unknown): string | undefined {
  return (typeof project === 'string' && project.trim().replaceAll('\\', '/')) || undefined
}

function projectKeyEquals(a: unknown, b: unknown): boolean {
  return normalizeProjectKey(a)?.toLowerCase() === normalizeProjectKey(b)?.toLowerCase()
}

function emptyEntry({ envUrl, configId, model }: DeployLedgerKey): DeployLedgerEntry {
  return {
    envUrl: normalizeEnvUrl(envUrl),
    configId,
    model,
    lastSuccessfulDeploy: null,
    lastPackageHash: null,
    lastDbSyncMode: null,
    lastCorrelationIds: [],
    lastOpId: null,
    modules: [],
    history: [],
  }
}

/** Fields that are undefined are left out of the file. */
function toHistoryRecord(source: DeployRunRecord): DeployHistoryRecord {
  const unlessEmpty = <T>(list?: T[]) => (list?.length ? list : undefined)
  return {
    ts: source.ts ?? new Date().toISOString(),
    outcome: source.outcome,
    processId: source.processId,
    project: normalizeProjectKey(source.project),
    opId: source.opId,
    correlationIds: unlessEmpty(source.correlationIds),
    dbSyncMode: source.dbSyncMode,
    modules: unlessEmpty(source.modules),
    packageHash: source.packageHash,
    error: source.error,
    pipelineType: source.pipelineType,
    envName: source.envName?.trim() || undefined,
    durationMs: finiteNumber(source.durationMs),
    stages: unlessEmpty(sanitizeStages(source.stages)),
  }
}

function toAnchor(record: Omit<DeployHistoryRecord, 'outcome'>): LastDeployAnchor {
  const { ts, packageHash = null, correlationIds = [], opId = null, dbSyncMode = null, modules = [] } = record
  return { ts, packageHash, correlationIds, opId, dbSyncMode, modules }
}
