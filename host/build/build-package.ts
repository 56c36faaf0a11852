import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { asksForFullCompile, extractTodoTasks, TASK_ITEM } from '@tarn-forge/compile-bridge'
import type {
  CompileOptions,
  CompileResult,
  StageTool,
  StageToolOptions,
  ToolchainInfo,
  ToolDiagnostic,
  ToolResult,
} from '@tarn-forge/compile-bridge/types'
import { describeCounts } from '../db-sync/sync-service'
import type { SyncRequest, SyncResult, SyncScope } from '../db-sync/sync-types'
import { planProjectSyncScope } from '../projects/project-build-scope'
import type { BuildOutput } from './build-output'
import { type BuildRecords, hasCompiled, listSome, type PackagePart } from './build-records'
import type {
  BuildDiagnostic,
  BuildElementScope,
  BuildOptions,
  BuildPackageOutcome,
  BuildStage,
  BuildStageOutcome,
  BuildTask,
} from './channels'
import { countDiagnostics, type Findings } from './findings'
import type { LatestFindings, ToolReport } from './latest-findings'
import { legacyPackageSummary, stageSummary } from './summary-lines'

/** What the stages call to do their work. */
export interface StageRunners {
  runCompiler(options: CompileOptions): Promise<CompileResult>
  runStage(tool: StageTool, options: StageToolOptions): Promise<ToolResult>
  runSync(request: SyncRequest, signal: AbortSignal): Promise<SyncResult>
  records: BuildRecords
  latestFindings: Pick<LatestFindings, 'replace'>
  /** Call this before a tool reads the sources. */
  followSources(): FollowedSources
}

export interface FollowedSources {
  /** The texts of the files in which `locate` has found lines, by file URI. */
  texts: ReadonlyMap<string, string>
  /** Replaces the locations that the tool has reported by files with their lines. Never rejects. */
  locate<Finding extends BuildTask | BuildDiagnostic>(findings: Finding[]): Promise<Finding[]>
  release(): void
}

/** One package's turn in a run. */
export interface PackageJob {
  /** The package's entry in the run record, which is updated in place as the stages start and end. */
  entry: BuildPackageOutcome
  /** True for a package that came compiled: the tools would replace its output by nothing. */
  isPrebuilt: boolean
  /** The packages that the run has built before this one. */
  builtBefore: BuildPackageOutcome[]
  options: BuildOptions
  extended: boolean
  /** The compiler arguments that select a project's elements; empty to compile the whole package. */
  elementArgs: string[]
  /** The project whose elements limit the database sync. */
  project?: BuildElementScope
  toolchain: ToolchainInfo & { xppcPath: string }
  /** When the run's first package began and when its time budget ends, as `Date.now()` values. */
  startedAt: number
  deadline: number
  signal: AbortSignal
  runners: StageRunners
  output: BuildOutput
  findings: Findings
  onStageStarted(): void
}

/** The limit of one compile, however much of the run's budget is left. */
const DEFAULT_TIMEOUT_MS = 20 * 60_000

/**
 * The stages after the compile, in order, with the option that turns each on. The report compiler and the best-practice
 * checks read compiled labels, so a new label must be compiled before them.
 */
const OPTIONAL_STAGES = [
  ['labels', 'buildLabels'],
  ['reports', 'buildReports'],
  ['bp', 'runBpChecks'],
  ['sync', 'syncDatabase'],
] as const

const STAGE_TOOLS = {
  bp: { tool: 'xppbp', path: 'xppbpPath', label: 'BP checks', source: 'xppbp', part: undefined },
  reports: { tool: 'reportsc', path: 'reportscPath', label: 'reports', source: 'reportsc', part: 'reports' },
  labels: { tool: 'labelc', path: 'labelcPath', label: 'labels', source: 'LabelC', part: 'labels' },
} as const

export function plannedStages(options: BuildOptions): BuildStageOutcome[] {
  const optional = OPTIONAL_STAGES.filter(([, flag]) => options[flag]).map(([stage]) => stage)
  const stages: BuildStage[] = ['compile', ...optional]
  return stages.map((stage) => ({
    stage,
    status: 'pending',
    errors: 0,
    warnings: 0,
    durationMs: 0,
    exitCode: null,
  }))
}

/** Returns the requested steps that were left out because their tool is missing. */
export function stagesWithoutTool(packages: BuildPackageOutcome[]): string[] {
  const stages = packages.flatMap((entry) => entry.stages)
  return Object.entries(STAGE_TOOLS)
    .filter(([id]) => stages.some(({ stage, status }) => stage === id && status === 'unavailable'))
    .map(([, { label }]) => label)
}

/** Runs the package's stages in order, until one is cancelled or fails without usable output. */
export async function buildPackage(job: PackageJob): Promise<void> {
  const startedAt = Date.now()
  job.entry.status = await runStages(job)
  job.entry.durationMs = Date.now() - startedAt
}

async function runStages(job: PackageJob): Promise<BuildPackageOutcome['status']> {
  const { isPrebuilt } = job
  if (isPrebuilt) {
    job.entry.upToDate = true
    job.output.line(`${job.entry.module}: nothing to compile — the package came without sources`)
  }
  for (const stage of job.entry.stages) {
    if (isPrebuilt && stage.stage !== 'sync') finishStage(stage, { status: 'succeeded', exitCode: 0 })
    else if (stage.stage === 'compile') await compile(job, stage)
    else if (job.signal.aborted) stage.status = 'cancelled'
    else if (stage.stage === 'sync') await syncDatabase(job, stage)
    else await runTool(job, stage, STAGE_TOOLS[stage.stage])
    if (stage.status === 'cancelled') return 'cancelled'
    if (!isUsable(stage)) return 'failed'
  }
  return job.entry.stages.some(({ status }) => status === 'failed') ? 'failed' : 'succeeded'
}

/** A compile that exits with 1 but reports no error counts as failed, and yet all later steps can use its output. */
function isUsable(stage: BuildStageOutcome): boolean {
  return stage.status !== 'failed' || (stage.stage === 'compile' && hasCompiled(stage))
}

function isBuilt({ status, stages }: BuildPackageOutcome): boolean {
  return status === 'succeeded' || (status === 'failed' && stages.every(isUsable))
}

async function compile(job: PackageJob, stage: BuildStageOutcome) {
  const { entry, options, elementArgs, extended, output, findings } = job
  const { module } = entry
  const isWholePackage = elementArgs.length === 0
  startStage(job, stage)
  const record = await beginRecord(
    job,
    isWholePackage ? { incremental: options.incremental } : { elements: job.project?.refs },
  )
  const incremental = options.incremental && isWholePackage && record.allowsIncremental
  if (options.incremental && record.deleted.length > 0) {
    output.loggedLine(
      `warning: ${module}: source files deleted since the last compile (${listSome(record.deleted)}) — forcing a FULL build`,
    )
  }
  const extraArgs = [
    ...(incremental ? ['-incremental'] : []),
    ...(options.xref ? ['-xref'] : []),
    ...elementArgs,
  ]

  const sources = job.runners.followSources()
  const result = await invokeCompiler(job, extraArgs)
  const located = await sources.locate(withOrigin(result.diagnostics, 'xppc', module))
  const diagnostics = located.filter(({ code }) => code !== TASK_ITEM)
  const tasks = await sources.locate(
    extractTodoTasks(result.diagnostics, `${result.stdout}\n${result.stderr}`),
  )
  // The state of a plain run has no list of tasks, so there they are diagnostics.
  findings.collectDiagnostics(extended ? diagnostics : located)
  if (extended) findings.collectTasks(tasks)
  sources.release()
  finishToolStage(stage, result)
  const upToDate = stage.status === 'succeeded' && result.xppcElapsedSeconds === 0
  const hasSucceeded = hasCompiled(stage)
  await reportFindings(job, stage, {
    source: 'xppc',
    texts: sources.texts,
    diagnostics,
    tasks,
    stays({ source, isError, path }) {
      if (isError && isWholePackage && hasSucceeded) return false
      const isReadAgain = source === 'xppc' && isWholePackage && !incremental
      if (isReadAgain) return false
      return path === undefined ? incremental === true && upToDate : record.leavesOut(path)
    },
  })
  const needsFullCompile = incremental && asksForFullCompile(result)
  await record.end({ ...stage, asksForFullCompile: needsFullCompile })
  if (needsFullCompile)
    output.loggedLine(`note: ${module}: the compiler needs a full compile — the next build will be FULL`)

  if (extended) output.line(`${module}: compile ${upToDate ? 'up to date' : stageSummary(stage)}`)
  else output.line(legacyPackageSummary(stage, result, upToDate))
  if (stage.status !== 'cancelled') entry.upToDate = upToDate

  if (stage.status === 'succeeded') return
  if (hasCompiled(stage)) {
    if (extended)
      output.line(`${module}: xppc exited with code ${stage.exitCode}, but without errors — continuing`)
    return
  }
  for (const later of entry.stages.slice(1))
    later.status = stage.status === 'failed' ? 'skipped' : 'cancelled'
  if (extended && stage.status === 'failed') output.line(`${module}: later stages skipped (compile failed)`)
}

/** A tool that was cancelled or has crashed leaves the findings of the build before. */
async function reportFindings(
  { entry, toolchain, runners }: PackageJob,
  stage: BuildStageOutcome,
  report: Omit<ToolReport, 'root' | 'module'>,
) {
  const hasEnded = stage.status !== 'cancelled' && (hasCompiled(stage) || stage.errors > 0)
  if (!hasEnded) return
  const { sources: root } = toolchain.folders
  await runners.latestFindings.replace({ root, module: entry.module, ...report }).catch(reportUnexpected)
}

function beginRecord({ entry, toolchain, runners, signal }: PackageJob, part: Partial<PackagePart>) {
  return runners.records.begin({ folders: toolchain.folders, module: entry.module, ...part }, signal)
}

async function invokeCompiler(job: PackageJob, extraArgs: string[]): Promise<CompileResult> {
  if (job.signal.aborted) return { ...unfinishedRun('cancelled by user'), cancelled: true }
  const common = toolOptions(job)
  return catchToolFailure(job, () =>
    job.runners.runCompiler({
      ...common,
      xppcPath: job.toolchain.xppcPath,
      extraArgs: extraArgs.length > 0 ? extraArgs : undefined,
      timeoutMs: Math.min(DEFAULT_TIMEOUT_MS, common.timeoutMs),
    }),
  )
}

async function runTool(
  job: PackageJob,
  stage: BuildStageOutcome,
  { tool, path, label, source, part }: (typeof STAGE_TOOLS)[keyof typeof STAGE_TOOLS],
) {
  const { module } = job.entry
  const exePath = job.toolchain[path]
  if (!exePath) {
    stage.status = 'unavailable'
    return job.output.line(`${module}: ${label} unavailable (${tool} not found under the toolchain bin)`)
  }
  if (Date.now() >= job.deadline) {
    stage.status = 'skipped'
    return
  }
  startStage(job, stage)
  const record = part && (await beginRecord(job, { part }))
  if (record?.isNothing) {
    finishStage(stage, { status: 'succeeded', exitCode: 0 })
    return job.output.line(`${module}: no ${label} to compile`)
  }
  job.output.line(`${module}: running ${label} (${tool})`)
  const sources = job.runners.followSources()
  const result = await catchToolFailure(job, () =>
    job.runners.runStage(tool, { ...toolOptions(job), exePath }),
  )
  const diagnostics = await sources.locate(withOrigin(result.diagnostics, source, module))
  job.findings.collectDiagnostics(diagnostics)
  sources.release()
  finishToolStage(stage, result)
  await reportFindings(job, stage, { source, texts: sources.texts, diagnostics })
  await record?.end(stage)
  job.output.line(`${module}: ${label} ${stageSummary(stage)}`)
}

async function syncDatabase(job: PackageJob, stage: BuildStageOutcome) {
  const { project, output, signal, builtBefore } = job
  const { module } = job.entry
  const plan = project && planProjectSyncScope(project.refs)
  if (plan?.kind === 'none') {
    stage.status = 'skipped'
    return output.line(`${module}: database sync skipped — ${plan.reason}`)
  }
  const notBuilt = builtBefore.filter((other) => !isBuilt(other))
  if (notBuilt.length > 0) {
    stage.status = 'skipped'
    const names = notBuilt.map((other) => other.module).join(', ')
    return output.line(`database sync skipped — not built: ${names}`)
  }
  const scope: SyncScope = plan?.scope ?? { scope: 'full' }
  startStage(job, stage)
  const description = plan ? `project scope (${describeCounts(plan.scope)})` : 'full'
  output.line(`${module}: synchronizing database (${description})`)
  const startedAt = Date.now()
  const others = builtBefore.map((other) => other.module)
  const result = await job.runners.runSync(
    { model: module, others, scope, builtSince: job.startedAt },
    signal,
  )
  stage.durationMs = Date.now() - startedAt

  if (signal.aborted) {
    finishStage(stage, { status: 'cancelled', exitCode: -1 })
    output.line(`${module}: database sync cancelled`)
  } else if (result.ok) {
    finishStage(stage, { status: 'succeeded', exitCode: 0 })
    output.line(`${module}: database sync succeeded`)
  } else {
    finishStage(stage, { status: 'failed', errors: 1, exitCode: 1 })
    output.line(`${module}: database sync FAILED — ${result.reason || 'unknown reason'}`)
  }
}

function toolOptions({ entry, toolchain, deadline, signal, output }: PackageJob) {
  return {
    moduleName: entry.module,
    folders: toolchain.folders,
    // Reading the sources can use up the rest of the budget, and a tool must never run without a limit.
    timeoutMs: Math.max(1, deadline - Date.now()),
    signal,
    onOutput: output.tool,
  }
}

/** Turns an exception into a failed run, so that it fails the stage and not the whole queue. */
async function catchToolFailure<Result>({ output }: PackageJob, run: () => Promise<Result>) {
  const startedAt = Date.now()
  try {
    return await run()
  } catch (error) {
    const result = unfinishedRun(messageOf(error), Date.now() - startedAt)
    output.tool(`${result.stderr}\n`)
    return result
  }
}

function unfinishedRun(reason: string, durationMs = 0): CompileResult {
  return {
    exitCode: -1,
    cancelled: false,
    stdout: '',
    stderr: `compile-bridge: ${reason}`,
    diagnostics: [],
    diagnosticsSource: 'stdout',
    xppcElapsedSeconds: null,
    durationMs,
  }
}

function withOrigin(diagnostics: ToolDiagnostic[], source: string, module: string): BuildDiagnostic[] {
  return diagnostics.map((diagnostic) => ({ ...diagnostic, source, module }))
}

function startStage(job: PackageJob, stage: BuildStageOutcome) {
  stage.status = 'active'
  job.onStageStarted()
}

function finishStage(stage: BuildStageOutcome, fields: Partial<BuildStageOutcome>) {
  Object.assign(stage, fields)
}

function finishToolStage(
  stage: BuildStageOutcome,
  { diagnostics, exitCode, cancelled, durationMs }: ToolResult,
) {
  const { errors, warnings } = countDiagnostics(diagnostics)
  // The tools can exit 0 after reporting errors.
  const ending = exitCode !== 0 || errors > 0 ? 'failed' : 'succeeded'
  finishStage(stage, { status: cancelled ? 'cancelled' : ending, errors, warnings, durationMs, exitCode })
}
