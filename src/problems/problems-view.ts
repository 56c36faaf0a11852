import './problems-view.css'
import { isRecord } from '@tarn-forge/common/type-guards'
import type { BuildDiagnostic, BuildTask } from '../../host/build/channels'
import type { XppDiagnostic } from '../../host/language/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { onPageEvent } from '../dom/page-events'
import { rowText } from '../dom/shown-text'
import { normalizeUri } from '../editor/file-uri'
import type { MovedLines } from '../editor/moved-lines'
import { uriLabelParts } from '../editor/uri-label'
import { fileRow } from '../widgets/file-row'
import { createPointedRowKeeper, findEqualRow } from '../widgets/keep-pointed-row'
import { opensDocument } from '../widgets/open-row'
import { rowGroup, rowGroups } from '../widgets/row-groups'
import { addRowKeys, keepRowFocus } from '../widgets/row-keys'
import {
  addCounts,
  compareProblems,
  countProblems,
  isSame,
  locationText,
  type Problem,
  type ProblemCounts,
  problemOfBuild,
  problemOfDiagnostic,
  problemText,
  sortProblems,
  summaryText,
  withoutSame,
} from './problem'

interface ProblemsHost {
  /** Whether the document is open in this window. Diagnostics for other documents are ignored. */
  isOpen(uri: string): boolean
  openLocation(uri: string, line: number, column: number, takesFocus: boolean): Promise<void>
  /** Without a line if the build gave none. */
  openBuildLocation(
    file: string,
    line: number | undefined,
    column: number | undefined,
    takesFocus: boolean,
  ): Promise<void>
  /** The edits since a build has read a file, or since a position was opened, move lines. */
  movedLines: Pick<MovedLines, 'atPresentLine' | 'follow'>
  /** Marks what the last builds have found in a document, in place of its former marks. */
  markBuildProblems(uri: string, problems: readonly Problem[]): void
  /** Called after every change. */
  onCounts(counts: ProblemCounts): void
}

export interface ProblemsView {
  element: HTMLElement
  focus(): void
  /** Removes a closed document's diagnostics, which may refer to text that was never saved. */
  closeDocument(uri: string): void
  /** Call this when a document was opened, or when its lines have moved. */
  updateBuildProblems(uri: string): void
  /** Opens the problem after the one that was opened last, or before it. After the last one comes the first. */
  openNext(step: 1 | -1): Promise<void>
}

interface DocumentGroup {
  uri: string
  /** The sort key: file name, then folder. */
  order: string[]
  problems: Problem[]
  element: HTMLElement
}

/** The findings of the last builds in one file. */
interface BuildGroup {
  /** The normalized URI, or what the build has reported in its place. */
  uri: string
  file: string
  /** As the build has reported them. */
  found: BuildDiagnostic[]
  /** In display order, with their present lines. */
  located: Problem[]
  /** Those that are listed here, because the language server doesn't report them. */
  problems: Problem[]
  element: HTMLElement
}

/** Where a problem is in the list, also after it was mended. */
interface OpenedProblem {
  isOfBuild: boolean
  order: string[]
  problem: Problem
  currentLine(): number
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
  let buildGroups: BuildGroup[] = []
  let tasks: BuildTask[] = []
  let lastOpened: OpenedProblem | undefined

  const summary = h('div', { className: 'problems-summary', role: 'status' })
  const documentList = h('div')
  const buildList = h('div')
  const taskList = h('div')
  const list = h('div', { className: 'problems-list' }, documentList, buildList, taskList)
  addRowKeys(list)
  const keepPointedRow = createPointedRowKeeper(list, '.problem')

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
    updateBuildProblems(uri) {
      const isInTasks = tasks.some(({ file }) => file && normalizeUri(file) === uri)
      if (!isInTasks && !buildGroups.some((group) => group.uri === uri)) return
      update(() => {
        updateBuildGroup(uri)
        if (isInTasks) showTasks()
      })
    },
    openNext,
  }

  function update(change: () => void) {
    keepPointedRow(() => keepRowFocus(list, change, (row) => findEqualRow(list, row)))
    const counts = [...documents, ...buildGroups]
      .map(({ problems }) => countProblems(problems))
      .reduce(addCounts, countProblems([]))
    summary.textContent = summaryText(counts, tasks.length)
    // Hide the list if the only problems are in referenced modules.
    list.hidden = counts.errors + counts.warnings + counts.others + tasks.length === 0
    host.onCounts(counts)
  }

  /** Replaces only this document's rows, so that typing stays fast with a long list. */
  function showDocument(uri: string, diagnostics: XppDiagnostic[]) {
    const count = documents.length
    documents.find((document) => document.uri === uri)?.element.remove()
    // Not compared with the old group: the closure would keep it in memory as long as the new rows.
    documents = documents.filter((document) => document.uri !== uri)
    if (diagnostics.length > 0) addDocument(uri, diagnostics, documents.length < count)
    updateBuildGroup(uri)
  }

  function addDocument(uri: string, diagnostics: XppDiagnostic[], isUpdate: boolean) {
    const problems = sortProblems(diagnostics.map((diagnostic) => problemOfDiagnostic(uri, diagnostic)))
    // Rows that replace existing ones may be on screen, where deferring them would flicker.
    const eagerRows = isUpdate
      ? EAGER_ROWS
      : EAGER_ROWS - documents.reduce((sum, document) => sum + document.problems.length, 0)
    const { label, folder } = uriLabelParts(uri)
    const order = [label, folder]
    const element = fileGroup(
      uri,
      problems,
      (problem, takesFocus) => void openProblem({ isOfBuild: false, order, problem }, takesFocus),
      eagerRows,
    )
    const next = documents.find((document) => compareOrder(document.order, order) > 0)
    documentList.insertBefore(element, next?.element ?? null)
    const index = next ? documents.indexOf(next) : documents.length
    documents.splice(index, 0, { uri, order, problems, element })
  }

  function showBuild(diagnostics: BuildDiagnostic[], newTasks: BuildTask[]) {
    const isEnvironment = ({ scope }: BuildDiagnostic) => scope === 'environment'
    const environment = diagnostics.filter(isEnvironment).map(problemOfBuild)
    const counted = diagnostics.filter((diagnostic) => !isEnvironment(diagnostic))
    const former = new Map(buildGroups.map((group) => [group.file, group]))

    const byFile = Map.groupBy(counted, ({ file }) => file || NO_LOCATION)
    buildList.replaceChildren()
    if (diagnostics.length > 0) buildList.append(sectionRow('BUILD'))
    let eagerRows = EAGER_ROWS
    buildGroups = [...byFile]
      .sort(([a], [b]) => compare(a, b))
      .map(([file, found]) => {
        const known = former.get(file)
        // A save usually changes the findings of one file, and the list can be long.
        if (known?.found.length === found.length && known.found.every((one, at) => one === found[at])) {
          buildList.append(known.element)
          return known
        }
        const group: BuildGroup = {
          uri: normalizeUri(file),
          file,
          found,
          located: [],
          problems: [],
          element: h('div'),
        }
        buildList.append(group.element)
        fillBuildGroup(group, eagerRows)
        eagerRows -= found.length
        return group
      })
    const marked = new Set(buildGroups.map(({ uri }) => uri))
    for (const { uri } of former.values()) if (!marked.has(uri)) host.markBuildProblems(uri, [])
    if (environment.length > 0) buildList.append(environmentGroup(environment))
    tasks = newTasks
    showTasks()
  }

  function updateBuildGroup(uri: string) {
    for (const group of buildGroups) if (group.uri === uri) fillBuildGroup(group, EAGER_ROWS)
  }

  function fillBuildGroup(group: BuildGroup, eagerRows: number) {
    const { uri, file, found } = group
    const live = documents.find((document) => document.uri === uri)?.problems ?? []
    group.located = sortProblems(
      found.map((diagnostic) => host.movedLines.atPresentLine(problemOfBuild(diagnostic))),
    )
    group.problems = withoutSame(group.located, live)
    const open: OpenProblem = (problem, takesFocus) =>
      void openProblem({ isOfBuild: true, order: [file], problem }, takesFocus)
    group.element.replaceChildren(
      ...(group.problems.length > 0 ? [fileGroup(file, group.problems, open, eagerRows)] : []),
    )
    host.markBuildProblems(uri, group.problems)
  }

  function showTasks() {
    const rows = rowGroups(tasks.map(host.movedLines.atPresentLine), taskRow, EAGER_ROWS)
    taskList.replaceChildren(...(tasks.length > 0 ? [sectionRow('TASKS'), ...rows] : []))
  }

  /**
   * What the language server reports as soon as a file is open keeps its place among the findings of the build. Otherwise
   * the rest of a file would come only after all others.
   */
  async function openNext(step: 1 | -1) {
    const builtIn = (uri: string) =>
      buildGroups.filter((group) => group.uri === uri).flatMap(({ located }) => located)
    const all = [
      ...documents.flatMap(({ uri, order, problems }) =>
        withoutSame(problems, builtIn(uri)).map((problem) => ({ isOfBuild: false, order, problem })),
      ),
      ...buildGroups.flatMap(({ file, located }) =>
        located.map((problem) => ({ isOfBuild: true, order: [file], problem })),
      ),
    ].filter(({ problem }) => problem.file)
    const inOrder = step > 0 ? all : all.reverse()
    const last = lastOpened && currentPlace(lastOpened)
    const next = inOrder.find((place) => last && comparePlaces(place, last) * step > 0) ?? inOrder[0]
    if (next) await openProblem(next, true)
  }

  function currentPlace({ currentLine, ...place }: OpenedProblem): Place {
    const problem = { ...place.problem, line: currentLine() }
    const group = buildGroups.find(({ uri }) => uri === normalizeUri(problem.file ?? ''))
    const built = place.isOfBuild ? undefined : group?.located.find((other) => isSame(other, problem))
    return built ? { isOfBuild: true, order: [group!.file], problem: built } : { ...place, problem }
  }

  function openProblem(place: Omit<OpenedProblem, 'currentLine'>, takesFocus: boolean) {
    const { file = '', line, column } = place.problem
    const position = { line: line ?? 1, column: column ?? 1 }
    lastOpened = { ...place, currentLine: host.movedLines.follow(normalizeUri(file), position) }
    return place.isOfBuild
      ? host.openBuildLocation(file, line, column, takesFocus)
      : host.openLocation(file, position.line, position.column, takesFocus)
  }

  function taskRow(task: BuildTask) {
    const { file, line, column } = task
    const open = file
      ? (takesFocus: boolean) => void host.openBuildLocation(file, line, column, takesFocus)
      : undefined
    return row(
      ['☐', 'hint'],
      `${task.message} (todo: ${task.source})`,
      task.message,
      locationText(task),
      open,
    )
  }
}

const listOf = <T>(value: unknown): T[] => (Array.isArray(value) ? value : [])

const compareOrder = ([name, folder = '']: string[], [otherName, otherFolder = '']: string[]) =>
  compare(name!, otherName!) || compare(folder, otherFolder)

type Place = Pick<OpenedProblem, 'isOfBuild' | 'order' | 'problem'>

/** Compares by the place in the list. */
const comparePlaces = (a: Place, b: Place) =>
  Number(a.isOfBuild) - Number(b.isOfBuild) ||
  compareOrder(a.order, b.order) ||
  compareProblems(a.problem, b.problem)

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
  const element = row(ICONS[problem.severity] ?? HINT, text, text, locationText(problem), open)
  // A finding of the build moves to the document's rows when the language server reports it, too.
  const { file = '', severity, line = 0 } = problem
  element.dataset.item = `${severity} ${normalizeUri(file)} ${line}`
  return element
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
