/*
 * Turns a build state into the rows of the Problems view. Without diagnostics, one row states the
 * outcome; otherwise a summary of the run comes first, then the counted findings, then those of
 * the environment in a group of their own. Tasks come last in both cases. The functions keep no
 * state between calls, and a row that has a file passes its finding to the `jump` callback.
 */
import type { BuildDiagnostic, BuildRun, BuildState, BuildTask } from '../../host/build/channels'
import { h } from '../dom/h'
import { uriLabelParts } from '../editor/uri-label'
import { opensDocument } from '../widgets/open-row'
import { rowGroups } from '../widgets/row-groups'

/**
 * The labels here use the file and line alone. The other fields travel with the location to
 * `jump`, which gets the whole finding.
 */
export type BuildLocation = Pick<BuildTask, 'file' | 'line' | 'column' | 'textHash' | 'found'>
type Jump = (location: BuildLocation, takesFocus: boolean) => void

/** Rows beyond this count are created only when they are scrolled into view. */
const EAGER_ROWS = 100
const SEE_OUTPUT = '— see the Output tab.'

/** Returns the content of the drawer's Problems view for a build that has ended. */
export function renderBuildProblems(state: BuildState, jump: Jump): HTMLElement[] {
  const { diagnostics, tasks = [], builtFolder } = state
  const taskRows = renderBuildTasks(tasks, jump)
  const otherFolder = builtFolder ? `The last build was of another folder: ${builtFolder}` : ''
  // The note about another folder takes the place of the outcome, because that outcome isn't one
  // of the folder now shown.
  if (diagnostics.length === 0) return [row('info', otherFolder || outcomeText(state)), ...taskRows]

  // Everything without the scope "environment", including findings with no scope at all, counts as
  // the developer's own.
  const counted = diagnostics.filter(({ scope }) => scope !== 'environment')
  const environment = diagnostics.filter(({ scope }) => scope === 'environment')
  return [
    ...renderBuildRun(state, otherFolder),
    ...rowGroups(counted, (diagnostic) => renderBuildDiagnostic(diagnostic, jump), EAGER_ROWS),
    ...(environment.length > 0 ? [renderEnvironmentGroup(environment, jump)] : []),
    ...taskRows,
  ]
}

/** The findings can be those of earlier builds than the last one. */
function renderBuildRun(state: BuildState, otherFolder: string): HTMLElement[] {
  const { available, module, run } = state
  if (otherFolder) return [row('info', otherFolder)]
  // Diagnostics are listed below this row, so without it they would pass for the result of a build
  // that didn't take place.
  if (!available || module === null) return [row('error', outcomeText(state))]
  return run ? [renderBuildRunRollup(run)] : []
}

/** `lastResult` may be an earlier run's, so the signs of a run that never compiled are checked first. */
function outcomeText({ available, unavailableReason, module, lastResult, run }: BuildState): string {
  if (!available) return `Build unavailable: ${unavailableReason}`
  // A missing module outweighs an existing result: with `module` null and an earlier exit code of
  // 0, the text is still that the build did not succeed.
  if (module === null || !lastResult) return `Build did not succeed ${SEE_OUTPUT}`
  const { exitCode, cancelled, upToDate, notRun } = lastResult
  // Checked before the exit code, since a cancelled build can also have one such as -1, which
  // would then be reported as a failure.
  if (cancelled) return `Build cancelled ${SEE_OUTPUT}`
  if (exitCode !== 0) return `Build did not succeed (exit code ${exitCode}) ${SEE_OUTPUT}`
  // An exit code of 0 isn't enough. If package A has the status "skipped", the run as a whole did
  // not succeed.
  if (run?.packages.some(({ status }) => status !== 'succeeded')) return `Build did not succeed ${SEE_OUTPUT}`
  if (notRun) return `Compiled, but not run, because the tool is missing: ${notRun.join(', ')}.`
  return upToDate ? 'Model up to date — 0 files compiled (nothing changed on disk).' : 'No problems reported.'
}

function renderBuildRunRollup({ orderingNote, packages }: BuildRun): HTMLElement {
  const rollup = h('div', { className: 'build-rollup' })
  if (orderingNote !== null) rollup.append(row('info', `note: ${orderingNote}`))
  for (const { module, status, upToDate, stages } of packages) {
    const outcome = `${module} — ${status}${upToDate ? ' (up to date)' : ''}`
    // The stages follow the package in dimmed text; a skipped package A without stages reads "A —
    // skipped []".
    const detail = ` [${stages.map(({ stage, status }) => `${stage}:${status}`).join(' · ')}]`
    rollup.append(row(status === 'failed' ? 'error' : 'info', outcome, detail))
  }
  return rollup
}

function renderBuildDiagnostic(diagnostic: BuildDiagnostic, jump: Jump): HTMLElement {
  const { severity, message, source, code, scope, file } = diagnostic
  // A source "xppc" with the code "X1" ends the row with "(xppc: X1)", and without a code with
  // "(xppc)". A code without a source isn't shown. Without a file there is nowhere to go, so the
  // row gets no click handler.
  return row(
    scope === 'environment' ? `${severity} env` : severity,
    `[${severity}] ${locationLabel(diagnostic)} — ${message}`,
    source ? ` (${code ? `${source}: ${code}` : source})` : '',
    file ? (takesFocus) => jump(diagnostic, takesFocus) : undefined,
  )
}

function renderEnvironmentGroup(diagnostics: BuildDiagnostic[], jump: Jump): HTMLElement {
  const title = `Environment (referenced modules) — ${diagnostics.length}, not counted as errors`
  // The group starts collapsed, as a `details` element without `open` does, so that findings in
  // referenced modules don't push the tasks far down.
  return h(
    'details',
    {},
    h(
      'summary',
      { className: 'row text-dim', tabIndex: -1, title },
      h('span', { className: 'chevron' }),
      h('span', { className: 'row-text' }, title),
    ),
    ...rowGroups(diagnostics, (diagnostic) => renderBuildDiagnostic(diagnostic, jump), EAGER_ROWS),
  )
}

function renderBuildTasks(tasks: BuildTask[], jump: Jump): HTMLElement[] {
  if (tasks.length === 0) return []
  const taskRow = (task: BuildTask) =>
    row(
      'info',
      `☐ ${locationLabel(task)} — ${task.message}`,
      '',
      task.file ? (takesFocus) => jump(task, takesFocus) : undefined,
    )
  return [row('info build-tasks', `Tasks (TODO) — ${tasks.length}`), ...rowGroups(tasks, taskRow, EAGER_ROWS)]
}

function locationLabel({ file, line }: BuildLocation): string {
  if (!file) return '(no location)'
  const { label } = uriLabelParts(file)
  return line ? `${label}:${line}` : label
}

/** `detail` follows the text, dimmed. */
function row(classes: string, text: string, detail = '', open?: (takesFocus: boolean) => void): HTMLElement {
  const props = { className: `row diag-row ${classes}`, title: text + detail, tabIndex: -1 }
  const label = h('span', { className: 'row-text' }, text, h('span', { className: 'text-dim' }, detail))
  // A row that opens something is a button, any other a plain `div`, so the element type tells the
  // two apart. The tab index of -1 keeps both out of the Tab order.
  return open ? opensDocument(h('button', { ...props, type: 'button' }, label), open) : h('div', props, label)
}
