import { uptime } from 'node:os'
import { isStringArray, optionalString } from '@tarn-forge/common/type-guards'
import { optionalCount } from '../bridge/arguments'
import { isRunning } from '../disk/run-folder'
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
  const run: DeployHistoryRun = {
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
  return isStillRunning(record) ? asRunning(run) : run
}

/** Until a deploy ends, its record says how it is to be read if the application ends first. */
function asRunning(run: DeployHistoryRun): DeployHistoryRun {
  const stages = run.stages.map((stage) =>
    stage.durationMs === undefined ? { ...stage, outcome: 'running' } : stage,
  )
  return { ...run, outcome: 'running', error: null, stages }
}

/** The two pipelines spell their sync modes differently, which identifies a record without a pipeline type. */
function derivePipelineType(envUrl: string, dbSyncMode?: string | null): DeployHistoryRun['pipelineType'] {
  if (dbSyncMode === 'full') return 'onebox'
  if (dbSyncMode === 'None' || dbSyncMode === 'Module' || dbSyncMode === 'Full') return 'ude'
  return normalizeEnvUrl(envUrl) === 'local' ? 'onebox' : 'unknown'
}

/** A process that began after the deploy is another program that has got the same id. */
function isStillRunning({ processId, ts }: DeployHistoryRecord): boolean {
  if (!processId || !isRunning(processId)) return false
  const upSeconds = processId === process.pid ? process.uptime() : uptime()
  return Date.parse(ts) >= Date.now() - upSeconds * 1000
}

/** The record of a run that has ended has the time of its end. */
function startOf({ ts, durationMs }: DeployHistoryRecord): string {
  const ended = Date.parse(ts)
  const duration = finiteNumber(durationMs)
  return duration && ended ? new Date(ended - duration).toISOString() : (optionalString(ts) ?? '')
}
