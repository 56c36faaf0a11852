import { methodKey } from '@tarn-forge/common/test-node-key'
import type { TestCaseResult, TestName, TestRunRequest, TestRunState } from './channels'
import { worstResult } from './run-report'
import { computeNodeStates } from './test-tree'

type RunFields = Omit<TestRunState, 'nodeStates' | 'results'>

/** Outcomes that arrive within this time share one push: the state of a large run is hundreds of kilobytes. */
const PUBLISH_DELAY_MS = 100

const IDLE: RunFields = {
  running: false,
  available: true,
  unavailableReason: null,
  channel: null,
  classes: [],
  summary: null,
  error: null,
}

/** The state of the current or last test run. Its parts are replaced, never mutated, so snapshots can share them. */
export function createRunState(onState: (state: TestRunState) => void) {
  let fields = IDLE
  let expected: TestName[] = []
  const results = new Map<string, TestCaseResult>()
  const stale = new Map<string, TestName>()
  let publishTimer: NodeJS.Timeout | undefined

  function snapshot(): TestRunState {
    const seed = fields.running ? expected : []
    const nodeStates = fields.available
      ? computeNodeStates({ seed, results: results.values(), stale: stale.values() })
      : {}
    return { ...fields, nodeStates, results: [...results.values()] }
  }

  function publish() {
    clearTimeout(publishTimer)
    publishTimer = undefined
    onState(snapshot())
  }

  function markResultsStale() {
    for (const [key, { className, method }] of results) stale.set(key, { className, method })
    results.clear()
  }

  return {
    snapshot,
    markResultsStale,
    results: () => [...results.values()],
    /** Resets the state for a new run and publishes it. */
    begin({ classes, tests = [] }: TestRunRequest) {
      markResultsStale()
      expected = tests
      fields = { ...IDLE, running: true, classes }
      publish()
    },
    /** Publishes at once. */
    update(patch: Partial<RunFields>) {
      fields = { ...fields, ...patch }
      publish()
    },
    /** Keeps the worst outcome of a test, and publishes after a short delay. */
    addResult(result: TestCaseResult) {
      results.set(methodKey(result), worstResult(results.get(methodKey(result)), result))
      publishTimer ??= setTimeout(publish, PUBLISH_DELAY_MS)
    },
    replaceResults(rows: TestCaseResult[]) {
      results.clear()
      for (const row of rows) results.set(methodKey(row), row)
    },
  }
}
