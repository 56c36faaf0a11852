import { setImmediate } from 'node:timers/promises'
import { messageOf, type Result } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { listNames } from '@tarn-forge/common/truncate'
import { isNonEmptyString } from '@tarn-forge/common/type-guards'
import type { PackageFolders, ToolchainInfo } from '@tarn-forge/compile-bridge/types'
import { UDE_TOOLS_ADVICE } from '../environment/toolchain'
import type { HostContext } from '../host-context'
import type { LroOutcome } from '../operations/channels'
import { createLongRunningOperation, type LroHandle } from '../operations/long-running-operation'
import { shapeElementScope } from '../projects/project-build-scope'
import type { CompileSummary } from '../status/channels'
import { type BuildModelGraph, orderBuildUnits } from './build-order'
import { createBuildOutput } from './build-output'
import {
  buildPackage,
  type PackageJob,
  plannedStages,
  type StageRunners,
  stagesWithoutTool,
} from './build-package'
import type { CompiledPart } from './build-records'
import type {
  BuildElementScope,
  BuildOptions,
  BuildOutputChunk,
  BuildPackageOutcome,
  BuildRequest,
  BuildResult,
  BuildRun,
  BuildState,
} from './channels'
import { countDiagnostics, createFindings } from './findings'
import { OwnerUnknownError } from './package-owner'
import type { OmitPrebuilt } from './prebuilt-packages'
import type { SavedBeforeBuild } from './save-before-build'
import { COMPILE_CANCELLED, compilePlanSummary, describeNotRun, summaryLine } from './summary-lines'

/** A build that the host starts can ask for more than a page. */
export interface HostBuildRequest extends BuildRequest {
  /** Adds the labels and the reports if they have changed since they were compiled. */
  buildsChangedParts?: boolean
  /** Reads a project's options and elements. Called after the save, which can change them, and again by a restart. */
  readProject?(): Promise<Result<Pick<BuildRequest, 'options' | 'elements'>>>
}

export interface BuildService {
  getState(): BuildState
  /**
   * Runs a request to its end and returns the state; never rejects. While another build is running, it returns at
   * once with `refused` set. `waitSignal` cancels the build only while it waits for the compiled output.
   */
  buildRun(request: HostBuildRequest, waitSignal?: AbortSignal): Promise<BuildState>
  /** Resolves when no build is running, or the signal is aborted. Then `buildRun` isn't refused. */
  whenIdle(signal: AbortSignal): Promise<void>
  /**
   * Repeats the last request, as `buildRun`. Does nothing before the first one. Rejects if another environment has been
   * opened since, whose packages can have the same names.
   */
  restart(): Promise<unknown>
  /** Does nothing when idle. */
  cancel(): void
  /** Adds a tool's output to the build's output and to the log. */
  toolOutput(text: string): void
}

export interface BuildServiceDeps
  extends StageRunners,
    Pick<HostContext, 'log' | 'operations' | 'openContext' | 'useCompiledOutput'> {
  detectToolchain(): ToolchainInfo
  /** Selects the advice for a missing compiler. */
  isUdeProfile(): boolean
  saveDirtyDocuments(): Promise<SavedBeforeBuild>
  omitPrebuilt: OmitPrebuilt
  /** Returns null when there is no index. */
  readReferences(): Promise<BuildModelGraph | null>
  logLine(line: string): void
  onState(state: BuildState): void
  onOutput(chunk: BuildOutputChunk): void
  /** Called after each run that reached its queue, before its last state is published; `onDone` after that. */
  onFinished(summary: CompileSummary): void
  onDone(result: BuildResult): void
}

/** What all packages of a run share. */
type Queue = Omit<
  PackageJob,
  'entry' | 'builtBefore' | 'isPrebuilt' | 'elementArgs' | 'startedAt' | 'deadline'
>
type Ending = { outcome: LroOutcome; summary: string }

/** The time budget of all packages of a run together. */
export const DEFAULT_QUEUE_TIMEOUT_MS = 60 * 60_000

const NO_COMPILER = 'xppc.exe not found — builds need the platform tools of a D365 F&O development machine'
const NO_UDE_COMPILER = `xppc.exe not found under the UDE metadata root's bin folder — the UDE metadata must include the platform toolchain; ${UDE_TOOLS_ADVICE}`
const NO_INDEX = 'metadata index unavailable — building in requested order (dependency DAG not read)'

/** Runs one build at a time: saves the editors, orders the packages and builds each, publishing its state. */
export function createBuildService(deps: BuildServiceDeps): BuildService {
  const { logLine, openContext } = deps
  const operation = createLongRunningOperation({
    channel: 'compile',
    kind: 'build',
    log: deps.log,
    registry: deps.operations,
  })
  let last: { request: HostBuildRequest; context: number } | undefined
  const output = createBuildOutput((chunk) => notify(deps.onOutput, chunk), logLine)
  let state: BuildState = {
    building: false,
    module: null,
    available: true,
    unavailableReason: null,
    lastResult: null,
    diagnostics: [],
  }

  function update(change: Partial<BuildState>) {
    state = { ...state, ...change }
  }

  /** Only the run record changes in place; the state's other parts are replaced. */
  function snapshot(): BuildState {
    return state.run ? { ...state, run: structuredClone(state.run) } : state
  }

  /** The lists can be many megabytes and no page shows them before the end, so only the last push has them. */
  function emitState() {
    const emptyLists = state.building && { diagnostics: [], ...(state.tasks && { tasks: [] }) }
    notify(deps.onState, { ...snapshot(), ...emptyLists })
  }

  async function buildRun(request: HostBuildRequest, waitSignal?: AbortSignal): Promise<BuildState> {
    const modules = request.modules.filter(isNonEmptyString)
    const begun = operation.begin(modules.join(', '), { label: `Build ${listNames(modules)}` })
    if (!begun.ok) return { ...snapshot(), unavailableReason: 'a build is already running', refused: true }
    const { handle } = begun
    last = { request, context: openContext.current().number }
    const { outcome, summary } = await run({ ...request, modules }, handle, waitSignal).catch(
      (error: unknown) => endWithoutResult(`internal error: ${messageOf(error)}`),
    )
    operation.finish(handle, outcome, summary)
    return snapshot()
  }

  async function run(
    request: HostBuildRequest,
    handle: LroHandle,
    waitSignal = handle.signal,
  ): Promise<Ending> {
    const { modules, options = {} } = request
    const record: BuildRun = { options: { ...options }, orderingNote: null, packages: [] }
    const { available, unavailableReason, lastResult } = state
    state = {
      building: true,
      module: modules[0] ?? null,
      available,
      unavailableReason,
      lastResult,
      diagnostics: [],
    }
    if (isExtendedRun(modules, options)) update({ run: record, tasks: [] })
    emitState()
    logLine(`build started: ${modules.join(', ') || '(none)'}`)

    const toolchain = deps.detectToolchain()
    // What is typed during the wait isn't saved: nobody has asked for it.
    const unsaved = await saveDocuments()
    const project = await request.readProject?.()
    if (project?.ok === false) return endWithoutResult(project.reason)
    const savedRequest = { ...request, ...project }
    // Others would wait for the answer, too, once the build uses the compiled output.
    await deps.omitPrebuilt(modules, 'ask').catch((error: unknown) => {
      if (!(error instanceof OwnerUnknownError)) throw error
      operation.cancel()
    })
    const build = () => runWithOutput(savedRequest, record, toolchain, unsaved, handle.signal)
    const ending = await deps.useCompiledOutput(
      {
        folder: toolchain.folders.compiled,
        name: `the build of ${listNames(modules)}`,
        signal: AbortSignal.any([handle.signal, waitSignal]),
        onWait: operation.onWait(handle, (reason) => output.loggedLine(reason)),
      },
      build,
    )
    if (ending !== 'cancelled') return ending
    operation.cancel()
    // A cancelled build starts no tool, but reports its packages as cancelled.
    return build()
  }

  async function runWithOutput(
    { modules, options = {}, elements, buildsChangedParts }: HostBuildRequest,
    record: BuildRun,
    { xppcPath, ...tools }: ToolchainInfo,
    unsaved: string,
    signal: AbortSignal,
  ): Promise<Ending> {
    if (!xppcPath) return endUnavailable()
    update({ available: true, unavailableReason: null })

    if (buildsChangedParts) options = await addChangedParts(options, modules, tools.folders)
    record.options = { ...options }
    const extended = isExtendedRun(modules, options)
    if (extended) update({ run: record, tasks: [] })
    const elementArgs = elements ? announceProjectScope(elements, modules) : []
    const ordered = extended ? await orderPackages(modules, record, tools) : modules
    record.packages = ordered.map((module, index) => {
      // One sync covers the whole database, so it runs once, after the last package.
      const syncDatabase = options.syncDatabase && index === ordered.length - 1
      return { module, status: 'pending', stages: plannedStages({ ...options, syncDatabase }) }
    })
    const queue: Queue = {
      options,
      extended,
      project: modules.length === 1 ? elements : undefined,
      toolchain: { ...tools, xppcPath },
      signal,
      runners: deps,
      output,
      findings: createFindings(),
      onStageStarted: () => extended && emitState(),
    }
    // A project's elements belong to its own package, not to the referenced ones that are built with it.
    const durationMs = await runQueue(queue, record.packages, (module) =>
      module === modules[0] ? elementArgs : [],
    )
    // With thousands of findings, each of these steps takes a while. The host does other work in between.
    await setImmediate()
    return endQueue(queue, record.packages, durationMs, unsaved)
  }

  async function addChangedParts(options: BuildOptions, modules: string[], folders: PackageFolders) {
    async function hasChanged(part: CompiledPart) {
      const reasons = await Promise.all(
        modules.map((module) => deps.records.findOutdated({ folders, module, part })),
      )
      return reasons.some((reason) => reason !== null)
    }
    return {
      ...options,
      buildLabels: options.buildLabels || (await hasChanged('labels')),
      buildReports: options.buildReports || (await hasChanged('reports')),
    }
  }

  async function saveDocuments() {
    const { saved, unsaved } = await deps.saveDirtyDocuments().catch(() => {
      logLine('save-before-build hook failed — continuing without saving')
      return { saved: 0, unsaved: [] }
    })
    const line = `saved ${saved} dirty file(s) before build`
    if (saved > 0) output.loggedLine(line, line)
    const note = unsaved.length > 0 ? `without the unsaved changes of ${unsaved.join(', ')}` : ''
    if (note) output.loggedLine(`warning: this build is ${note}`)
    return note
  }

  /** Returns the compiler arguments that select the project's elements, if the compile can be limited to them. */
  function announceProjectScope({ projectName, refs }: BuildElementScope, modules: string[]): string[] {
    if (modules.length > 1) {
      output.loggedLine(
        `note: project "${projectName}": element scope ignored — multi-package builds always compile whole models`,
      )
    }
    if (modules.length !== 1) return []
    const plan = shapeElementScope(refs)
    output.loggedLine(`project build "${projectName}": ${compilePlanSummary(plan, refs.length)}`)
    return plan.args
  }

  async function orderPackages(
    requested: string[],
    record: BuildRun,
    tools: Pick<ToolchainInfo, 'folders' | 'models'>,
  ) {
    const graph = await deps.readReferences()
    if (!graph) {
      record.orderingNote = NO_INDEX
      output.loggedLine(`note: ${NO_INDEX}`, NO_INDEX)
      return requested
    }
    const includeReferenced = record.options.buildReferencedPackages
    const availableFolders = includeReferenced
      ? [...requested, ...(await deps.omitPrebuilt(tools.models))]
      : tools.models
    const order = orderBuildUnits({ ...graph, requested, includeReferenced, availableFolders })
    const { ordered, addedFromClosure, note } = order
    record.orderingNote = note
    if (note) output.loggedLine(`note: ${note}`, `build ordering: ${note}`)
    if (addedFromClosure.length > 0) output.line(`referenced packages added: ${addedFromClosure.join(', ')}`)
    return ordered
  }

  /** Returns the queue's duration in milliseconds. */
  async function runQueue(
    queue: Queue,
    packages: BuildPackageOutcome[],
    elementArgsOf: (module: string) => string[],
  ) {
    const startedAt = Date.now()
    const deadline = startedAt + DEFAULT_QUEUE_TIMEOUT_MS
    const built = await deps.omitPrebuilt(
      packages.map(({ module }) => module),
      'omit',
    )
    const stopHeartbeat = output.startHeartbeat(() => `building ${state.module}`)
    try {
      for (const [index, entry] of packages.entries()) {
        if (queue.signal.aborted) entry.status = 'cancelled'
        else if (Date.now() >= deadline) entry.status = 'skipped'
        else {
          entry.status = 'active'
          update({ module: entry.module })
          if (queue.extended) emitState()
          const elementArgs = elementArgsOf(entry.module)
          await buildPackage({
            ...queue,
            entry,
            isPrebuilt: !built.includes(entry.module),
            builtBefore: packages.slice(0, index),
            startedAt,
            deadline,
            elementArgs,
          })
          update({ diagnostics: queue.findings.diagnostics() })
          if (queue.extended) update({ tasks: queue.findings.tasks() })
        }
        if (queue.extended) emitState()
      }
    } finally {
      stopHeartbeat()
    }
    return Date.now() - startedAt
  }

  function endQueue(
    { extended }: Queue,
    packages: BuildPackageOutcome[],
    durationMs: number,
    unsaved: string,
  ): Ending {
    const has = (wanted: BuildPackageOutcome['status']) => packages.some(({ status }) => status === wanted)
    const cancelled = has('cancelled')
    const firstModule = packages[0]?.module ?? ''
    const compilerExitCode = extended ? null : (packages[0]?.stages[0]?.exitCode ?? null)
    const { errors, warnings, envCount } = countDiagnostics(state.diagnostics)
    const notRun = stagesWithoutTool(packages)
    const result: BuildResult = {
      module: extended ? `${packages.length} package(s)` : firstModule,
      errors,
      warnings,
      envCount,
      durationMs,
      exitCode: compilerExitCode ?? (has('failed') ? 1 : cancelled ? -1 : 0),
      upToDate:
        !cancelled && errors === 0 && packages.length > 0 && packages.every(({ upToDate }) => upToDate),
      ...(cancelled && { cancelled: true as const }),
      ...(unsaved && { lacks: unsaved }),
      ...(notRun.length > 0 && { notRun }),
    }
    update({ building: false, lastResult: result })

    // A plain run's summary is written by its compile, unless it was cancelled before that.
    const line = [summaryLine(packages, result), describeNotRun(result), unsaved].filter(Boolean).join(' — ')
    if (extended) output.loggedLine(line)
    else if (cancelled && compilerExitCode === null) output.line(COMPILE_CANCELLED)
    else if (unsaved) output.line(`Built ${unsaved}`)
    const unsuccessful = notRun.length > 0 || packages.some(({ status }) => status !== 'succeeded')
    // The counts are those of all packages.
    const module = packages.length > 1 ? `${packages.length} packages` : firstModule
    notify(deps.onFinished, { module, errors, warnings, durationMs, unsuccessful })
    emitState()
    notify(deps.onDone, result)
    const complete = notRun.length > 0 ? 'unavailable' : 'succeeded'
    const ending = has('failed') || has('skipped') ? 'failed' : complete
    const found = errors + warnings > 0 ? `${errors} error(s), ${warnings} warning(s)` : ''
    const summary = [found, describeNotRun(result), unsaved].filter(Boolean).join(' — ')
    return { outcome: cancelled ? 'cancelled' : ending, summary }
  }

  function endUnavailable(): Ending {
    const reason = deps.isUdeProfile() ? NO_UDE_COMPILER : NO_COMPILER
    update({ building: false, module: null, available: false, unavailableReason: reason })
    output.loggedLine(`Build unavailable: ${reason}`, `build unavailable: ${reason}`)
    emitState()
    return { outcome: 'unavailable', summary: reason }
  }

  function endWithoutResult(reason: string): Ending {
    update({ building: false, module: null })
    output.loggedLine(`Build FAILED — ${reason}`, `build failed: ${reason}`)
    emitState()
    return { outcome: 'failed', summary: reason }
  }

  return {
    getState: snapshot,
    whenIdle: (signal) => operation.whenIdle(signal, (reason) => output.loggedLine(reason)),
    buildRun: (request, waitSignal) => openContext.keep(() => buildRun(request, waitSignal)),
    async restart() {
      if (!last) return undefined
      const { request, context } = last
      openContext.requireSame(context, 'environment')
      return openContext.keep(() => buildRun(request))
    },
    cancel() {
      if (!operation.busy) return
      const module = state.module ?? ''
      output.loggedLine(`build cancelled by user (${module})`, `build cancelled by user: ${module}`)
      operation.cancel(module)
    },
    toolOutput: output.tool,
  }
}

function isExtendedRun(modules: string[], options: BuildOptions): boolean {
  return modules.length > 1 || options.buildReferencedPackages === true || plannedStages(options).length > 1
}

/** A listener that throws must not fail the build. */
function notify<Value>(listener: (value: Value) => void, value: Value) {
  try {
    listener(value)
  } catch (error) {
    reportUnexpected(error)
  }
}
