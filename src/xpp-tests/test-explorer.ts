/*
 * Builds a view that discovers tests, lists them in a tree, and starts or cancels runs. Two
 * streams meet here: discovery replaces the tree, while run states pushed by the host drive the
 * glyphs, failure messages, status text and buttons. Starting a run changes none of that by
 * itself; the view waits for the host to report it. The closure variables hold the latest of both
 * streams, so the status line and toolbar can be worked out again whenever either one changes.
 */
import './test-explorer.css'
import { createDebounce } from '@tarn-forge/common/debounce'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { TestClass, TestDiscoveryResult, TestRunState, TestTree } from '../../host/xpp-tests/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import type { FileOpener } from '../files/file-opener'
import type { View } from '../layout/view'
import { reportOpenFailure } from '../toast/report-open-failure'
import { toolButton } from '../widgets/buttons'
import { collapsibleSection } from '../widgets/collapsible-section'
import { refreshIcon } from '../widgets/icon'
import type { LogView } from '../widgets/log-view'
import { createStatusLine } from '../widgets/status-line'
import { createToolbar } from '../widgets/toolbar'
import { followState } from '../workbench/follow-state'
import { describeOutcomes } from './describe-test-end'
import { createTestTreeView } from './test-tree-view'

const REDISCOVER_DELAY_MS = 500
const emptyTestTree: TestTree = { models: [], classCount: 0, methodCount: 0 }

/** The Testing view. The run's state comes only from the host, so every window shows the same run. */
export function createTestExplorer(opener: Pick<FileOpener, 'openAtLine'>, output: LogView): View {
  let tests = emptyTestTree
  /** The context in which `tests` were discovered. */
  let testsContext = bridge.currentContext()
  let lastRun: string | undefined
  let running = false
  const latestDiscovery = createLatest()

  const refreshButton = toolButton('Refresh', {
    icon: refreshIcon,
    title: 'Re-discover tests from the metadata index',
    onclick: () => void rediscoverTests(),
  })
  const runAllButton = toolButton('▶ Run All', {
    title: 'Run every discovered test class',
    onclick: () => run(tests.models.flatMap(({ classes }) => classes)),
  })
  const cancelButton = toolButton('■ Cancel', {
    title: 'Cancel the in-flight test run',
    onclick: () => void bridge.tests.cancel().catch(reportUnexpected),
  })
  const status = createStatusLine()
  const treeView = createTestTreeView({
    run,
    open: (filePath, ...place) => reportOpenFailure(filePath, opener.openAtLine(filePath, ...place)),
  })
  const outputSection = collapsibleSection('test-run-output', 'Run output', output.element)
  outputSection.open = false
  const element = h(
    'div',
    { id: 'test-explorer' },
    h('div', { className: 'view-title' }, 'Testing'),
    createToolbar('Testing', [refreshButton, runAllButton, cancelButton]),
    status.element,
    treeView.element,
    outputSection,
  )

  treeView.showTests(emptyTestTree, 'Discovering X++ tests…')
  updateToolbar()
  // Both events share one debounced function, so an index update and a context change close
  // together lead to one discovery.
  const rediscoverSoon = createDebounce(() => void rediscoverTests(), REDISCOVER_DELAY_MS).schedule
  bridge.aot.onIndexed(rediscoverSoon)
  bridge.context.onChanged(rediscoverSoon)
  loadInitialState().catch(reportUnexpected)
  return { element, focus: treeView.focus }

  async function loadInitialState() {
    // Discovery waits for this, and a rejection here skips it and goes to `reportUnexpected`.
    await followState(bridge.tests.state, bridge.tests.onState, showRun)
    await rediscoverTests()
  }

  async function rediscoverTests() {
    const isCurrent = latestDiscovery.begin()
    // Read before the await, because the current context may change meanwhile. It is stored only
    // together with its tree, so a run starts in the context that the shown tests came from.
    const context = bridge.currentContext()
    // A rejected call becomes null, which shows an empty tree and "index unavailable".
    const result = await bridge.tests.discover({}).catch(() => null)
    if (!isCurrent()) return
    testsContext = context
    showTests(result?.tree ?? emptyTestTree)
    // The results of the last run stay in the tree.
    showStatus(describeDiscoveryProblem(result) ?? lastRun)
  }

  function run(classes: TestClass[], method?: string) {
    // `running` changes only when the host reports a state, so a second quick click can pass this
    // check. The resulting "busy" answer is dropped in `startTestRun`.
    if (!running) startTestRun(classes, method).catch((error) => printStartFailure(messageOf(error)))
  }

  async function startTestRun(classes: TestClass[], method?: string) {
    outputSection.open = true
    // `tests` lists every method of the given classes even when `method` is set: class A with x
    // and y sends A/x and A/y.
    const result = await testsContext.tests.start({
      classes: classes.map(({ name }) => name),
      tests: classes.flatMap(({ name: className, methods }) =>
        methods.map(({ name }) => ({ className, method: name })),
      ),
      method,
    })
    if (!result.ok && result.reason !== 'busy') printStartFailure(result.detail ?? result.reason)
  }

  function printStartFailure(reason: string) {
    output.append(`\n--- could not start the test run: ${reason} ---\n`)
  }

  function showTests(tree: TestTree) {
    tests = tree
    treeView.showTests(tree)
    updateToolbar()
  }

  function showRun(state: TestRunState) {
    running = state.running
    treeView.showStates(state.nodeStates)
    // Old failures come first because `showFailures` keeps the last message for each method, so a
    // new failure replaces the old text.
    treeView.showFailures([...state.oldFailures, ...state.results])
    lastRun = describeLastRun(state)
    showStatus(lastRun)
    updateToolbar()
  }

  // Passing undefined selects the default, so the counts appear when there is neither a discovery
  // problem nor a last run.
  function showStatus(text = describeCounts(tests)) {
    if (text === status.element.textContent) return
    status.show(text)
    status.element.title = text
  }

  function updateToolbar() {
    const [shown, hidden] = running ? [cancelButton, runAllButton] : [runAllButton, cancelButton]
    // Read before the buttons change, since hiding or disabling the focused button can lose the
    // focus.
    const hadFocus = document.activeElement === hidden
    runAllButton.disabled = running || tests.classCount === 0
    shown.hidden = false
    hidden.hidden = true
    if (!hadFocus) return
    // A second Enter on Cancel must not run all tests.
    if (running) cancelButton.focus()
    else treeView.focus()
  }
}

function describeCounts({ classCount, methodCount }: TestTree): string {
  return classCount > 0 ? `${classCount} test class(es), ${methodCount} test(s)` : ''
}

function describeDiscoveryProblem(result: TestDiscoveryResult | null): string | undefined {
  if (!result) return 'index unavailable'
  if (!result.ok) return `index unavailable: ${result.reason ?? 'unknown'}`
  if (result.partial) return 'index still building — discovery may be partial'
  return result.truncated ? 'discovery truncated (class cap reached)' : undefined
}

function describeLastRun({ summary, unavailableReason, testedFolder }: TestRunState): string | undefined {
  // Turns null into undefined, as only undefined makes `showStatus` fall back to the counts.
  if (!summary) return unavailableReason ?? undefined
  const problem = summary.problem ? `, ${summary.problem}` : ''
  const build = summary.untested ? ` — ${summary.untested}` : ''
  // Rounds to whole seconds: 1600 ms gives 2s, and 400 ms gives 0s.
  const seconds = Math.round(summary.durationMs / 1000)
  return `last run: ${describeOutcomes({ summary, testedFolder })}${problem} (${seconds}s)${build}`
}
