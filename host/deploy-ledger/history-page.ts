import { isStringArray, optionalString } from '@tarn-forge/common/type-guards'
import { optionalCount } from '../bridge/arguments'
import type { DeployHistoryPage, DeployHistoryQuery, DeployHistoryRun } from './channels'
import {
  type DeployHistoryRecord,
  type DeployLedgerEntry,
  finiteNumber,
  normalizeEnvUrl,
  normalizeModelKey,
  recordsOf,
  sanitizeStages,
} from './ledger-entry'

const DEPLOY_HISTORY_DEFAULT_LIMIT = 50
const DEPLOY_HISTORY_MAX_LIMIT = 200

/** Returns one page of the entries' runs, newest first. */
export function historyPage(entries: DeployLedgerEntry[], query: DeployHistoryQuery): DeployHistoryPage {
  const offset = optionalCount(query.offset) ?? 0
  const requestedLimit = Math.floor(query.limit ?? DEPLOY_HISTORY_DEFAULT_LIMIT)
  const limit = Math.min(Math.max(requestedLimit, 1), DEPLOY_HISTORY_MAX_LIMIT)
  const model = normalizeModelKey(query.model ?? '')
  const timeOf = ({ started }: DeployHistoryRun) => Date.parse(started) || 0
  const runs = entries
    .filter((entry) => model === '' || normalizeModelKey(entry.model) === model)
    .flatMap((entry) => recordsOf(entry).map((record) => toRun(entry, record)))
    .sort((a, b) => timeOf(b) - timeOf(a))
  return { runs: runs.slice(offset, offset + limit), total: runs.length, offset, limit }
}

function toRun(
  { model, envUrl, configId }: DeployLedgerEntry,
  record: DeployHistoryRecord,
): DeployHistoryRun {
  return {
    model,
    environment: optionalString(record.envName) ?? envUrl,
    envUrl,
    configId,
    pipelineType: record.pipelineType ?? derivePipelineType(envUrl, record.dbSyncMode),
    started: startOf(record),
    durationMs: finiteNumber(record.durationMs) ?? null,
    outcome: record.outcome,
    opId: record.opId ?? null,
    correlationIds: isStringArray(record.correlationIds) ? record.correlationIds : [],
    stages: sanitizeStages(record.stages),
    error: record.error ?? null,
    modules: record.modules ?? [],
    project: record.project,
  }
}

/** The two pipelines spell their sync modes differently, which identifies a record without a pipeline type. */
function derivePipelineType(envUrl: string, dbSyncMode?: string | null): DeployHistoryRun['pipelineType'] {
  if (dbSyncMode === 'full') return 'onebox'
  if (dbSyncMode === 'None' || dbSyncMode === 'Module' || dbSyncMode === 'Full') return 'ude'
  return normalizeEnvUrl(envUrl) === 'local' ? 'onebox' : 'unknown'
}

/** A record has the time of its end. */
function startOf({ ts, durationMs }: DeployHistoryRecord): string {
  const ended = Date.parse(ts)
  const duration = finiteNumber(durationMs)
  return duration && ended ? new Date(ended - duration).toISOString() : (optionalString(ts) ?? '')
}
