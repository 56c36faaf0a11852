/*
 * Runs test classes through SysTestConsole and reports progress as output text, log lines and
 * published state. A run begins an operation, detects the runner, gets access to the compiled
 * output, starts the runner once or more, and merges its result files with the outcomes read from
 * the console. Each way to end goes through finish, which frees the service for the next run.
 * Cancelling only signals the operation, and the run then ends itself at its next check.
 */
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { createOutputBatcher } from '@tarn-forge/common/output-batcher'
import { removeLeftoverSync, removePath } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { listNames } from '@tarn-forge/common/truncate'
import { splitList } from '@tarn-forge/process-runner'
import type { HostContext } from '../host-context'
import type { LroOutcome } from '../operations/channels'
import { createLongRunningOperation, type LroHandle } from '../operations/long-running-operation'
import type { TestRunRequest, TestRunStartResult, TestRunState } from './channels'
import { parseConsoleTestLine } from './parse-results'
import { describeRun, describeRunnerFailure, summarize } from './run-report'
import { createRunState } from './run-state'
import { runSysTestConsole, type TestRunnerResult } from './run-sys-test-console'
import { detectTestChannel, type SysTestConsole } from './test-channel'

/**
 * The folders and the profile are functions that are called anew in each run, so a changed setting
 * applies from the next run on.
 */
interface TestRunServiceDeps
  extends Pick<HostContext, 'log' | 'operations' | 'runTextTask' | 'useCompiledOutput'> {
  /** The metadata folder to which the tests belong. */
  metadataRoot(): string
  /** The folder whose `bin` has the test runner. */
  root(): string
  /** The folder of the compiled packages. */
  compiledFolder(): string
  /**
   * With 'ude' a run ends as unavailable before a runner is looked for.
   */
  profileKind(): 'local-onebox' | 'ude'
  logLine(line: string): void
  onState(state: TestRunState): void
  onOutput(text: string): void
  /** Describes what the last build lacks of the code that these classes test; null if nothing. */
  findUntestedChanges(classes: string[]): Promise<string | null>
  /**
   * Limits each start of the runner, not the whole run: a run that needs three starts gets the
   * full time for each.
   */
  timeoutMs?: number
}

/**
 * What the steps of one run share. The handle tells whether the run was cancelled, carries the
 * abort signal and has the id from which the result file's name is made.
 */
interface Run {
  request: TestRunRequest
  handle: LroHandle
  /** The first class names, for messages. */
  label: string
}

/** The runner boots an AOS first, which takes up to three minutes. */
const DEFAULT_RUN_TIMEOUT_MS = 600_000
const UDE_REASON =
  "cloud test execution goes through the 'Execute Unit Tests in Unified Environment' pipeline task — deploy the test model, then use the CI task"
const UNKNOWN_SHAPE_NOTE =
  'note: the result XML did not match a known shape (SysTestConsole test-case, TRX, or generic testcase rows) — per-test outcomes rely on console output; see the log'

/** Runs X++ tests, one run at a time. Every run ends with an output line, a log line and a finished operation. */
export function createTestRunService(deps: TestRunServiceDeps) {
  const { log, logLine, timeoutMs = DEFAULT_RUN_TIMEOUT_MS } = deps
  const operation = createLongRunningOperation({
    channel: 'tests',
    kind: 'test run',
    log,
    registry: deps.operations,
  })
  const state = createRunState(deps.onState)
  const output = createOutputBatcher(deps.onOutput)
  // Set from start until finish. While it is undefined, cancel and shutDown do nothing.
  let activeRun: Run | undefined

  const printLine = (text: string) => output.write(`--- ${text} ---\n`)
  /** For places where the runner's output may have stopped in the middle of a line. */
  const printOnNewLine = (text: string) => output.write(`\n--- ${text} ---\n`)

  return {
    getState: state.snapshot,
    /** Resolves when the run has ended. */
    async start(request: TestRunRequest): Promise<TestRunStartResult> {
      // An empty request is refused before an operation begins, so it leaves no output, log line
      // or state behind.
      if (request.classes.length === 0) return { ok: false, reason: 'no-tests' }
      const label = listNames(request.classes)
      // This is the lock against a second run. Nothing is awaited between here and the assignment
      // of activeRun, so a cancel can't fall in between.
      const begun = operation.begin(label, { label: `Test ${label}` })
      if (!begun.ok) return { ok: false, reason: 'busy', detail: 'a test run is already in progress' }
      const run = { request, label, handle: begun.handle }
      activeRun = run
      // Whatever throws during the run is turned into a regular end. Otherwise activeRun would
      // stay set and the operation would never be finished.
      return executeRun(run).catch((error) => endWithInternalError(run, error))
    },
    cancel() {
      if (!activeRun) return
      logLine(`test run cancelled by user: ${activeRun.label}`)
      printOnNewLine('test run cancelled by user')
      // Doesn't end the run itself. activeRun stays set until executeRun has noticed the cancel
      // and called finish.
      operation.cancel(activeRun.label)
    },
    /** Kills the runner and removes its result file synchronously, because the host exits next. */
    shutDown() {
      if (!activeRun) return
      // The runner is stopped before its file is removed, since it could still be writing to it.
      operation.cancel('the application is quitting')
      removeLeftoverSync(resultFileOf(activeRun), reportUnexpected)
    },
  }

  async function executeRun(run: Run): Promise<TestRunStartResult> {
    state.begin(run.request, deps.metadataRoot())
    logLine(`test run started: ${run.label}`)
    if (deps.profileKind() === 'ude') return endUnavailable(run, UDE_REASON)

    const channel = await detectTestChannel(deps.root(), deps.metadataRoot())
    // A cancel may have arrived during detection. Checking it before the channel's kind reports
    // such a run as cancelled even if there is no runner.
    if (run.handle.cancelled) return endCancelledBeforeStart(run)
    if (channel.kind === 'none') {
      const vstestNote = channel.vstestConsolePath
        ? ` (vstest.console.exe was found at ${channel.vstestConsolePath} but it only runs X++ tests inside Visual Studio)`
        : ''
      return endUnavailable(run, channel.reason + vstestNote)
    }

    const { kind, exePath, version } = channel
    state.update({ channel: { kind, exePath, version } })
    // The signal lets a cancel end the wait for the folder, and onWait prints messages about the
    // wait into this run's output.
    const use = {
      folder: deps.compiledFolder(),
      name: `the test run of ${run.label}`,
      signal: run.handle.signal,
      onWait: operation.onWait(run.handle, printLine),
    }
    // runTests returns an object, so the string 'cancelled' can only come from useCompiledOutput
    // itself.
    const ending = await deps.useCompiledOutput(use, () => runTests(run, channel))
    return ending === 'cancelled' ? endCancelledBeforeStart(run) : ending
  }

  async function runTests(run: Run, channel: SysTestConsole) {
    announce(run, channel)
    // The runner takes minutes, during which the user goes on editing.
    const untested = deps.findUntestedChanges(run.request.classes).catch((error: unknown) => {
      // The error is handled right here because the promise is awaited only after the runner has
      // ended. A rejection in the meantime would count as unhandled. With null the run goes on,
      // just without this note.
      reportUnexpected(error)
      return null
    })
    const resultFiles: string[] = []
    // A neutral start value for the totals that the loop builds up.
    let runner: TestRunnerResult = { exitCode: 0, timedOut: false, durationMs: 0, stderrTail: '' }
    const lists = splitList(run.request.classes, (name) => name)
    if (lists.length > 1)
      printLine(`note: too many names for one command line — the runner starts ${lists.length} times`)
    // The starts follow one another and share one result path, so each file has to be read and
    // removed before the next start. Exit codes 0 and 2 let the loop go on, any other one ends it.
    for (const classes of lists) {
      const resultsXmlPath = resultFileOf(run)
      const latest = await runSysTestConsole({
        exePath: channel.exePath,
        classes,
        resultsXmlPath,
        timeoutMs,
        signal: run.handle.signal,
        onOutput: output.write,
        // The raw text already goes out through onOutput. Lines are parsed as well, so that
        // outcomes show up during the run and are there if the file is unusable.
        onLine(line) {
          const result = parseConsoleTestLine(line)
          if (result) state.addResult(result)
        },
      })
      resultFiles.push(await takeResultFile(resultsXmlPath))
      // The last exit code other than 0 is kept: 2 followed by 0 stays 2, and 2 followed by 3
      // becomes 3. Durations add up, while the timeout flag and the error text are those of the
      // latest start.
      runner = {
        ...latest,
        exitCode: latest.exitCode || runner.exitCode,
        durationMs: runner.durationMs + latest.durationMs,
      }
      // A cancel and a failure of the runner itself also concern the remaining classes.
      if (![0, 2].includes(latest.exitCode)) break
    }
    return endAfterRunner(run, runner, resultFiles, await untested)
  }

  // Prints what the user should know before the runner's own output begins. A missing assembly
  // gives only a warning, and the run goes on.
  function announce({ request, label }: Run, channel: SysTestConsole) {
    if (!channel.valueTupleAssemblyPresent)
      printLine(
        `warning: System.ValueTuple.dll is missing from ${channel.binDir} — the runner will fail with a CLR FileNotFoundException; copy it from bin\\ModelUtilDlls`,
      )
    const runnerName = channel.version ? `SysTestConsole ${channel.version}` : 'SysTestConsole'
    printOnNewLine(`Running ${request.classes.length} test class(es) via ${runnerName} (${channel.exePath})`)
    if (request.method)
      printLine(
        `note: SysTestConsole runs whole classes — running ${label} and focusing results on ${request.method}`,
      )
  }

  async function endAfterRunner(
    run: Run,
    runner: TestRunnerResult,
    resultFiles: string[],
    untested: string | null,
  ): Promise<TestRunStartResult> {
    const { request, label } = run
    // Passes on the text of each result file together with the console's outcomes. fileRows tells
    // whether the files contributed anything, which decides about the note below.
    const { fileRows, results } = await deps.runTextTask(
      'readTestResults',
      resultFiles,
      state.results(),
      request,
    )
    // Receiving the results of a large run takes a while, and so does publishing them.
    await setImmediate()
    // Read after the last await, so a cancel during the reading of the results still counts. From
    // here to finish the code is synchronous and the value can't become outdated.
    const { cancelled } = run.handle
    const hasFileRows = fileRows > 0
    // A missing or blank file isn't worth this note. It is meant for a file with content from
    // which no row could be read.
    if (!hasFileRows && resultFiles.some((text) => text.trim())) printOnNewLine(UNKNOWN_SHAPE_NOTE)

    const summary = { ...summarize(results, request.tests ?? [], runner, cancelled), untested }
    // The merged results replace those collected from the console. They can be marked as old only
    // after that, or the replacement would undo it.
    state.replaceResults(results)
    if (cancelled) state.markResultsOld()

    const description = describeRun(summary, { label, cancelled, timedOut: runner.timedOut, hasFileRows })
    printOnNewLine(description)
    // Stays falsy unless the summary has a problem, and is then left out of the output, the log
    // and the operation's text.
    const runnerFailure = summary.problem && describeRunnerFailure(runner)
    if (runnerFailure) printLine(runnerFailure)
    const findings = [description, runnerFailure].filter(Boolean)
    logLine(findings.map((text) => `--- ${text} ---`).join(' '))

    // Both conditions are needed: exit code 2 with two passed tests is 'failed', and so is exit
    // code 0 with one failed test. A cancel takes precedence over either.
    const outcome = runner.exitCode === 0 && summary.failed === 0 ? 'succeeded' : 'failed'
    finish(run, cancelled ? 'cancelled' : outcome, findings.join(' — '), { summary })
    // Means that the run was carried out, not that its tests passed.
    return { ok: true }
  }

  // Marks the channel as unavailable in the published state too, so the reason remains readable
  // after the run.
  function endUnavailable(run: Run, reason: string): TestRunStartResult {
    printOnNewLine(`Test execution unavailable: ${reason}`)
    logLine(`test execution unavailable: ${reason}`)
    finish(run, 'unavailable', reason, { available: false, unavailableReason: reason })
    return { ok: false, reason: 'test-execution-unavailable', detail: reason }
  }

  // A cancel is no error for the caller, hence ok. No summary is published, because no test has
  // run.
  function endCancelledBeforeStart(run: Run): TestRunStartResult {
    printOnNewLine('Test run cancelled by user — the runner did not start')
    logLine(`test run cancelled before start: ${run.label}`)
    finish(run, 'cancelled', 'cancelled before the runner started')
    return { ok: true }
  }

  // The caller gets the same reason code as for a missing runner and can tell the two apart only
  // by the detail. The operation ends as 'failed' here, not as 'unavailable'.
  function endWithInternalError(run: Run, cause: unknown): TestRunStartResult {
    const error = messageOf(cause)
    printOnNewLine(`Test run FAILED — internal error: ${error}`)
    logLine(`test run failed with an internal error: ${error}`)
    finish(run, 'failed', `internal error: ${error}`, { error })
    return { ok: false, reason: 'test-execution-unavailable', detail: error }
  }

  // The common end of each run. Buffered output is flushed first, so the last lines go out before
  // the state says that nothing is running.
  function finish({ handle }: Run, outcome: LroOutcome, text: string, patch: Partial<TestRunState> = {}) {
    activeRun = undefined
    output.flush()
    state.update({ ...patch, running: false })
    operation.finish(handle, outcome, text)
  }
}

/**
 * The name depends only on the operation's id, so shutDown can work out the path without being
 * told about it by runTests.
 */
function resultFileOf({ handle }: Run): string {
  return join(tmpdir(), `xpp-testrun-${handle.opId}.xml`)
}

/** Reads and removes the file. Without a readable one it returns '', and the run relies on the console output. */
async function takeResultFile(path: string): Promise<string> {
  const text = await readFile(path, 'utf8').catch(() => '')
  await removePath(path).catch(reportUnexpected)
  return text
}
