import './problems-view.css'
import { isRecord } from '@tarn-forge/common/type-guards'
import type { BuildDiagnostic, BuildTask } from '../../host/build/channels'
import type { XppDiagnostic } from '../../host/language/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { onPageEvent } from '../dom/page-events'
import { rowText } from '../dom/shown-text'
import { uriLabelParts } from '../editor/uri-label'
import { fileRow } from '../widgets/file-row'
import { opensDocument } from '../widgets/open-row'
import { rowGroup, rowGroups } from '../widgets/row-groups'
import { addRowKeys, keepRowFocus } from '../widgets/row-keys'
import {
  addCounts,
  countProblems,
  locationText,
  type Problem,
  type ProblemCounts,
  problemOfBuild,
  problemOfDiagnostic,
  problemText,
  sortProblems,
  summaryText,
} from './problem'

interface ProblemsHost {
  /** Whether the document is open in this window. Diagnostics for other documents are ignored. */
  isOpen(uri: string): boolean
  openLocation(uri: string, line: number, column: number, takesFocus: boolean): void
  /** Line and column as the build gave them. */
  openBuildLocation(
    file: string,
    line: number | undefined,
    column: number | undefined,
    takesFocus: boolean,
  ): void
  /** Called after every change. */
  onCounts(counts: ProblemCounts): void
}

export interface ProblemsView {
  element: HTMLElement
  focus(): void
  /** Removes a closed document's diagnostics, which may refer to text that was never saved. */
  closeDocument(uri: string): void
}

interface DocumentGroup {
  uri: string
  /** The sort key: file name, then folder. */
  order: string[]
  size: number
  counts: ProblemCounts
  element: HTMLElement
}

type OpenProblem = (problem: Problem, takesFocus: boolean) => void
type Icon = [glyph: string, tone: string]

const ICONS: Record<number, Icon> = { 1: ['×', 'error'], 2: ['⚠', 'warning'], 3: ['ⓘ', 'information'] }
const HINT: Icon = ['·', 'hint']
/** Rows beyond this count are created only when they are scrolled into view or the list gets the focus. */
const EAGER_ROWS = 200
const NO_LOCATION = '(no location)'
const { compare } = new Intl.Collator()

/** Lists the language server's diagnostics and the last build's diagnostics and tasks. */
export function createProblemsView(host: ProblemsHost): ProblemsView {
  /** In display order. A document without diagnostics has no group. */
  let documents: DocumentGroup[] = []
  let buildCounts = countProblems([])
  let taskCount = 0

  const summary = h('div', { className: 'problems-summary', role: 'status' })
  const documentList = h('div')
  const buildList = h('div')
  const list = h('div', { className: 'problems-list' }, documentList, buildList)
  addRowKeys(list)

  bridge.lsp.onDiagnostics((published) => {
    if (!isRecord(published) || typeof published.uri !== 'string') return
    const { uri, diagnostics } = published
    if (host.isOpen(uri)) update(() => showDocument(uri, listOf<XppDiagnostic>(diagnostics)))
  })
  onPageEvent('xpp:build-diagnostics', (detail) =>
    update(() => showBuild(listOf<BuildDiagnostic>(detail?.diagnostics), listOf<BuildTask>(detail?.tasks))),
  )
  update(() => {})
  return {
    element: h('div', { className: 'problems-view' }, summary, list),
    focus: () => list.focus(),
    closeDocument: (uri) => update(() => showDocument(uri, [])),
  }

  function update(change: () => void) {
    keepRowFocus(list, change)
    const counts = documents.reduce((sum, document) => addCounts(sum, document.counts), buildCounts)
    summary.textContent = summaryText(counts, taskCount)
    // Hide the list if the only problems are in referenced modules.
    list.hidden = counts.errors + counts.warnings + counts.others + taskCount === 0
    host.onCounts(counts)
  }

  /** Replaces only this document's rows, so that typing stays fast with a long list. */
  function showDocument(uri: string, diagnostics: XppDiagnostic[]) {
    const old = documents.find((document) => document.uri === uri)
    old?.element.remove()
    documents = documents.filter((document) => document !== old)
    if (diagnostics.length === 0) return

    const problems = sortProblems(diagnostics.map((diagnostic) => problemOfDiagnostic(uri, diagnostic)))
    // Rows that replace existing ones may be on screen, where deferring them would flicker.
    const eagerRows = old ? EAGER_ROWS : EAGER_ROWS - documents.reduce((sum, { size }) => sum + size, 0)
    const open: OpenProblem = ({ line = 1, column = 1 }, takesFocus) =>
      host.openLocation(uri, line, column, takesFocus)
    const element = fileGroup(uri, problems, open, eagerRows)
    const { label, folder } = uriLabelParts(uri)
    const order = [label, folder]
    const next = documents.find((document) => compareOrder(document.order, order) > 0)
    documentList.insertBefore(element, next?.element ?? null)
    const index = next ? documents.indexOf(next) : documents.length
    documents.splice(index, 0, {
      uri,
      order,
      size: problems.length,
      counts: countProblems(problems),
      element,
    })
  }

  function showBuild(diagnostics: BuildDiagnostic[], tasks: BuildTask[]) {
    const isEnvironment = ({ scope }: BuildDiagnostic) => scope === 'environment'
    const environment = diagnostics.filter(isEnvironment).map(problemOfBuild)
    const counted = diagnostics.filter((diagnostic) => !isEnvironment(diagnostic)).map(problemOfBuild)
    buildCounts = countProblems(counted)
    taskCount = tasks.length

    const byFile = Map.groupBy(sortProblems(counted), ({ file }) => file || NO_LOCATION)
    buildList.replaceChildren()
    if (diagnostics.length > 0) buildList.append(sectionRow('BUILD'))
    let eagerRows = EAGER_ROWS
    for (const [file, problems] of [...byFile].sort(([a], [b]) => compare(a, b))) {
      buildList.append(fileGroup(file, problems, openBuildLocation, eagerRows))
      eagerRows -= problems.length
    }
    if (environment.length > 0) buildList.append(environmentGroup(environment))
    if (tasks.length > 0) buildList.append(sectionRow('TASKS'), ...rowGroups(tasks, taskRow, EAGER_ROWS))
  }

  function taskRow(task: BuildTask) {
    const open = task.file ? (takesFocus: boolean) => openBuildLocation(task, takesFocus) : undefined
    return row(
      ['☐', 'hint'],
      `${task.message} (todo: ${task.source})`,
      task.message,
      locationText(task),
      open,
    )
  }

  function openBuildLocation(
    { file, line, column }: Pick<Problem, 'file' | 'line' | 'column'>,
    takesFocus: boolean,
  ) {
    if (file) host.openBuildLocation(file, line, column, takesFocus)
  }
}

const listOf = <T>(value: unknown): T[] => (Array.isArray(value) ? value : [])

const compareOrder = ([name, folder]: string[], [otherName, otherFolder]: string[]) =>
  compare(name!, otherName!) || compare(folder!, otherFolder!)

const sectionRow = (title: string) => h('div', { className: 'problems-section' }, title)

function fileGroup(file: string, problems: Problem[], open: OpenProblem, eagerRows: number): HTMLElement {
  const count = h('span', { className: 'problem-count' }, String(problems.length))
  const buildRow = (problem: Problem) =>
    problemRow(problem, problem.file ? (takesFocus) => open(problem, takesFocus) : undefined)
  return rowGroup(
    problems.length + 1,
    fileRow(file, uriLabelParts(file), count),
    ...rowGroups(problems, buildRow, eagerRows),
  )
}

function environmentGroup(problems: Problem[]): HTMLElement {
  const title = `Environment (referenced modules) — ${problems.length}, not counted`
  return h(
    'details',
    { className: 'problems-environment' },
    h(
      'summary',
      { className: 'row', tabIndex: -1, title },
      h('span', { className: 'chevron' }),
      h('span', { className: 'row-text' }, title),
    ),
    ...rowGroups(problems, (problem) => problemRow(problem), EAGER_ROWS),
  )
}

function problemRow(problem: Problem, open?: (takesFocus: boolean) => void): HTMLElement {
  const text = problemText(problem)
  return row(ICONS[problem.severity] ?? HINT, text, text, locationText(problem), open)
}

// Cloned, since a list may have thousands of rows and building each from nothing takes twice as long.
const rowTemplate = h(
  'button',
  { type: 'button', className: 'row problem', tabIndex: -1 },
  h('span'),
  h('span', { className: 'row-text' }),
  h('span', { className: 'problem-location' }),
)

function row(
  [glyph, tone]: Icon,
  text: string,
  title: string,
  location: string,
  open?: (takesFocus: boolean) => void,
) {
  const element = rowTemplate.cloneNode(true) as HTMLButtonElement
  const iconPart = element.firstElementChild!
  const textPart = iconPart.nextElementSibling!
  const locationPart = textPart.nextElementSibling!
  element.title = title
  iconPart.textContent = glyph
  iconPart.className = `problem-icon ${tone}`
  textPart.textContent = rowText(text)
  locationPart.textContent = location
  if (open) opensDocument(element, open)
  else element.ariaDisabled = 'true'
  return element
}
