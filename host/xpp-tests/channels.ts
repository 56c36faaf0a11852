import type { DiscoveredTestClass } from '@tarn-forge/metadata-index/rows'

export type TestClass = Omit<DiscoveredTestClass, 'model'>

export interface TestTree {
  models: { model: string; classes: TestClass[] }[]
  classCount: number
  methodCount: number
}

export interface TestDiscoveryResult {
  ok: boolean
  tree: TestTree
  /** The index is still being built, so tests may be missing. */
  partial: boolean
  /** The index cut the list of classes at its limit. */
  truncated: boolean
  reason?: string
}

export interface TestName {
  /** Empty when the runner reported a bare method name. */
  className: string
  method: string
}

export type TestOutcome = 'passed' | 'failed' | 'skipped'

export interface TestCaseResult extends TestName {
  outcome: TestOutcome
  durationMs: number | null
  message: string | null
}

/** The old states are outcomes of earlier runs. A skipped test is stale. */
export type TestNodeState = 'pass' | 'fail' | 'running' | 'stale' | 'old-pass' | 'old-fail'

/** Keyed by class name for a class, and by `methodKey` for a method. */
export type TestNodeStates = Record<string, TestNodeState>

export interface TestRunRequest {
  /** The runner always runs whole classes. */
  classes: string[]
  /** The method that the user asked for; it only adds a note to the output. */
  method?: string
  /** The tests that the run should report: shown as running, and counted as unknown without an outcome. */
  tests?: TestName[]
}

export type TestRunStartResult =
  { ok: true } | { ok: false; reason: 'no-tests' | 'busy' | 'test-execution-unavailable'; detail?: string }

export interface TestRunSummary {
  total: number
  passed: number
  failed: number
  skipped: number
  /** Expected tests without an outcome. */
  unknown: number
  durationMs: number
  exitCode: number
  /** Why the run did not complete, such as "cancelled"; its counts are then no success, even without a failed test. */
  problem: string | null
  /** What the tests haven't seen because it isn't saved or built, such as "without the unbuilt changes in Fleet". */
  untested: string | null
}

export interface TestRunState {
  running: boolean
  /** False after a run ended because tests can't be run here. */
  available: boolean
  unavailableReason: string | null
  channel: { kind: 'systestconsole'; exePath: string; version: string | null } | null
  classes: string[]
  nodeStates: TestNodeStates
  results: TestCaseResult[]
  /** Failures of earlier runs, of tests without a newer outcome. */
  oldFailures: TestCaseResult[]
  summary: TestRunSummary | null
  /** Set if the tests belong to another metadata folder than the open one. Their results are then left out. */
  testedFolder?: string
  /** The message of an internal failure. */
  error: string | null
}

export interface TestRunOutputChunk {
  text: string
  heartbeat: false
}

export interface XppTestsRequests {
  'test:discover': (request?: { model?: string }) => TestDiscoveryResult
  'testrun:state': () => TestRunState
  /** Responds when the run has ended. The editor's code lens sends `className` instead of `classes`. */
  'testrun:start': (request: Partial<TestRunRequest> & { className?: string }) => TestRunStartResult
  'testrun:cancel': () => true
}

export interface XppTestsPushes {
  'testrun:state': (state: TestRunState) => void
  'testrun:output': (chunk: TestRunOutputChunk) => void
}
