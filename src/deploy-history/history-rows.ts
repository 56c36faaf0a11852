/*
 * Turns a page of deploy records into the texts, glyphs and flags that a table can show as they
 * are. `deployHistoryPageModel` passes each run to `deployRunRow`, which formats the start, the
 * duration, the outcome and the stages. The current time comes in as `now` instead of being read
 * here.
 */
import type {
  DeployHistoryPage,
  DeployHistoryRun,
  DeployStageRecord,
} from '../../host/deploy-ledger/channels'

export type DeployRunRowModel = ReturnType<typeof deployRunRow>

const NO_VALUE = '—'
const DETACHED = { glyph: '⤳', cls: 'detach' }
/**
 * Only stages use this. A run whose outcome is "skipped" isn't in the map below and gets the
 * detached glyph.
 */
const SKIPPED = { outcome: 'skipped', glyph: '↷', cls: 'skip' }
const OUTCOME_GLYPHS = new Map([
  ['running', { glyph: '▶', cls: 'detach' }],
  ['succeeded', { glyph: '✓', cls: 'ok' }],
  ['failed', { glyph: '✗', cls: 'fail' }],
  ['cancelled', { glyph: '■', cls: 'cancel' }],
  ['interrupted', { glyph: '■', cls: 'cancel' }],
])
const PIPELINE_TEXTS = new Map([
  ['onebox', 'OneBox'],
  ['ude', 'UDE'],
])

/**
 * With 21 runs and offset 20, a page of one run gives "21–21 of 21", a previous page and no next
 * one.
 */
export function deployHistoryPageModel({ runs, total, offset }: DeployHistoryPage, now: number) {
  const last = offset + runs.length
  return {
    rows: runs.map((run) => deployRunRow(run, now)),
    rangeText: runs.length === 0 ? '' : `${offset + 1}–${last} of ${total}`,
    hasPrev: offset > 0,
    hasNext: last < total,
  }
}

/** Returns the page's models, sorted. Of those that differ only in case, the first is kept. */
export function distinctDeployModels({ runs }: DeployHistoryPage): string[] {
  // A later entry of a `Map` replaces an earlier one with the same key, so the runs are reversed
  // to let the first spelling win.
  const models = new Map(runs.toReversed().map(({ model }) => [model.toLowerCase(), model]))
  return [...models.values()].sort((a, b) => a.localeCompare(b))
}

export function formatStartedText(started: string, now: number): string {
  const date = new Date(started)
  if (Number.isNaN(date.getTime())) return started
  const ago = (count: number, unit: string) => `${count} ${unit}${count === 1 ? '' : 's'} ago`
  // A start that lies ahead of `now` gives a negative number and reads "just now". Rounding down
  // turns 119 minutes into "1 hour ago".
  const minutes = Math.floor((now - date.getTime()) / 60_000)
  const hours = Math.floor(minutes / 60)
  const days = Math.floor(hours / 24)
  if (minutes < 1) return 'just now'
  if (hours < 1) return ago(minutes, 'minute')
  if (days < 1) return ago(hours, 'hour')
  if (days < 7) return ago(days, 'day')
  const day = `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`
  return `${day} ${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`
}

export function formatDeployDuration(ms: unknown): string {
  if (typeof ms !== 'number' || !Number.isFinite(ms) || ms < 0) return NO_VALUE
  if (ms < 1000) return `${Math.round(ms)} ms`
  // Rounded to tenths before `toFixed`: 1150 gives 11.5, then 12, then "1.2 s".
  // `(1.15).toFixed(1)` would give "1.1".
  if (ms < 60_000) return `${(Math.round(ms / 100) / 10).toFixed(1)} s`
  // Rounded before it is split, so 119,700 ms becomes 120 seconds and "2 m 00 s", not "1 m 60 s".
  const seconds = Math.round(ms / 1000)
  return `${Math.floor(seconds / 60)} m ${twoDigits(seconds % 60)} s`
}

/**
 * The key doesn't depend on the position in the page, so an unfolded run is found again after
 * newer ones push it down.
 */
function deployRunRow(run: DeployHistoryRun, now: number) {
  const ids = [...(run.opId ? [`op ${run.opId}`] : []), ...run.correlationIds.map((id) => `corr ${id}`)]
  return {
    ...deployOutcomeGlyph(run.outcome),
    key: `${run.started}|${run.opId ?? ''}|${run.model}`,
    model: run.model,
    environment: run.environment,
    pipelineText: PIPELINE_TEXTS.get(run.pipelineType) ?? NO_VALUE,
    startedText: formatStartedText(run.started, now),
    durationText: formatDeployDuration(run.durationMs),
    correlationText: ids.join(' · '),
    errorText: run.error ?? '',
    stageRows: run.stages.map(deployStageRow),
  }
}

function deployStageRow({ name, outcome, durationMs, detail = '' }: DeployStageRecord) {
  const glyph = outcome === 'skipped' ? SKIPPED : deployOutcomeGlyph(outcome)
  return { ...glyph, name, durationText: formatDeployDuration(durationMs), detail }
}

/** An unknown outcome is drawn like "detached", whose result isn't known either. */
function deployOutcomeGlyph(outcome: string) {
  return { outcome, ...(OUTCOME_GLYPHS.get(outcome) ?? DETACHED) }
}

function twoDigits(value: number): string {
  return String(value).padStart(2, '0')
}
