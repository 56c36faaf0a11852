import { methodKey } from '@tarn-forge/common/test-node-key'
import type { TestCaseResult, TestName, TestRunRequest, TestRunState } from './channels'
import { worstResult } from './run-report'
import { computeNodeStates } from './test-tree'

type RunFields = Omit<TestRunState, 'nodeStates' | 'results' | 'oldFailures'>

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
  /** The last outcome of each test in earlier runs. */
  const old = new Map<string, TestCaseResult>()
  let testedFolder = ''
  let publishTimer: NodeJS.Timeout | undefined

  function snapshot(): TestRunState {
    const seed = fields.running ? expected : []
    const current = { ...fields, results: [...results.values()] }
    if (!fields.available) return { ...current, nodeStates: {}, oldFailures: [] }
    const newer = new Set([...seed.map(methodKey), ...results.keys()])
    return {
      ...current,
      nodeStates: computeNodeStates({ seed, results: results.values(), old: old.values() }),
      oldFailures: [...old].flatMap(([key, result]) =>
        result.outcome === 'failed' && !newer.has(key) ? result : [],
      ),
    }
  }

  function publish() {
    clearTimeout(publishTimer)
    publishTimer = undefined
    onState(snapshot())
  }

  function markResultsOld() {
    for (const [key, result] of results) old.set(key, result)
    results.clear()
  }

  return {
    snapshot,
    markResultsOld,
    results: () => [...results.values()],
    /**
     * Resets the state for a new run and publishes it. Results of another metadata folder are dropped, because its tests
     * can have the same names.
     */
    begin({ classes, tests = [] }: TestRunRequest, folder: string) {
      markResultsOld()
      if (folder !== testedFolder) old.clear()
      testedFolder = folder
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
