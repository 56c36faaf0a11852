import { existsSync } from 'node:fs'
import { mkdir, mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { removePath } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { validateName } from '@tarn-forge/common/validate-name'
import { runProcess } from '@tarn-forge/process-runner'
import type { ToolFindings } from './read-logs'
import type { PackageFolders, ToolOptions, ToolResult } from './types'

/** One start of a tool. `logFolder` is new and empty, so that no earlier run's log can be taken for this one's. */
export interface Invocation {
  args(logFolder: string): string[]
  readFindings(logFolder: string, output: string): Promise<ToolFindings>
}

export interface PackagePaths {
  /** Without trailing separators. */
  folders: PackageFolders
  moduleName: string
  /** The package's folder in `folders.sources`. */
  sourceFolder: string
  /** The package's folder in `folders.compiled`. */
  compiledFolder: string
}

/**
 * Runs the invocations that `plan` returns one after the other, under one time limit, and combines their results.
 * The first exit code other than 0 is kept. A run that doesn't finish skips the remaining ones.
 */
export async function runTool(
  exePath: string,
  options: ToolOptions,
  plan: (paths: PackagePaths) => Invocation[] | Promise<Invocation[]>,
): Promise<ToolResult> {
  const { moduleName, timeoutMs, signal, onOutput } = options
  const toolName = basename(exePath)
  const startedAt = Date.now()
  const result: ToolResult = {
    exitCode: 0,
    cancelled: false,
    stdout: '',
    stderr: '',
    diagnostics: [],
    diagnosticsSource: 'stdout',
    durationMs: 0,
  }
  const notify = (message: string) => onOutput?.(`\ncompile-bridge: ${message}\n`)

  // Not derived from the exit code: on Windows, the compiler exits with -1 after it has reported errors.
  let isUnfinished = false

  function markUnfinished(reason: string) {
    isUnfinished = true
    result.exitCode = -1
    result.stderr += `${result.stderr && '\n'}compile-bridge: ${reason}`
    // The user never sees `stderr`. A cancel is announced by the caller.
    if (!signal?.aborted) notify(reason)
  }

  async function invoke({ args, readFindings }: Invocation, logFolder: string) {
    const run = await runProcess(resolve(exePath), args(logFolder), {
      cwd: dirname(exePath),
      signal,
      timeoutMs: timeoutMs === undefined ? undefined : Math.max(0, startedAt + timeoutMs - Date.now()),
      onOutput: (chunk) => onOutput?.(chunk),
    })
    result.stdout += run.stdout
    result.stderr += run.stderr
    result.exitCode ||= run.exitCode
    if (run.outcome === 'cancelled') {
      result.cancelled = true
      return markUnfinished('cancelled by user')
    }
    if (run.outcome === 'not-started')
      return markUnfinished(`${toolName} could not be started (${run.reason})`)
    if (run.outcome === 'timed-out') markUnfinished(`${toolName} timed out after ${timeoutMs} ms`)
    if (run.outcome === 'signalled') markUnfinished(`${toolName} was terminated by ${run.reason}`)

    const findings = await readFindings(logFolder, `${run.stdout}\n${run.stderr}`)
    result.diagnostics = result.diagnostics.concat(findings.diagnostics)
    result.diagnosticsSource = findings.diagnosticsSource
    if (!findings.problem || run.outcome !== 'exited') return
    const message = `${toolName} ${findings.problem}`
    notify(message)
    // Whatever the exit code: a run without errors counts as complete, and a tool that crashed has reported none.
    result.diagnostics.push({ severity: 'error', message })
  }

  if (validateName(moduleName)) {
    markUnfinished(`invalid package name: ${moduleName}`)
    return result
  }
  const folders = {
    sources: resolve(options.folders.sources),
    compiled: resolve(options.folders.compiled),
    references: options.folders.references.map((folder) => resolve(folder)),
  }
  const sourceFolder = join(folders.sources, moduleName)
  const compiledFolder = join(folders.compiled, moduleName)
  for (const invocation of await plan({ folders, moduleName, sourceFolder, compiledFolder })) {
    await withLogFolder((logFolder) => invoke(invocation, logFolder))
    if (isUnfinished) break
  }
  return { ...result, durationMs: Date.now() - startedAt }
}

/** Creates the tool's output folder in `compiledFolder`: a new package doesn't have one yet. */
export async function createOutputFolder(
  { sourceFolder, compiledFolder }: PackagePaths,
  name: string,
): Promise<string> {
  const folder = join(compiledFolder, name)
  // The tool itself reports a package that doesn't exist.
  if (existsSync(sourceFolder)) await mkdir(folder, { recursive: true })
  return folder
}

/** Logs stay out of the package folder, where an XML file would count as a source. */
async function withLogFolder(work: (logFolder: string) => Promise<void>): Promise<void> {
  // Clean-up programs also remove the folder for temporary files itself.
  await mkdir(tmpdir(), { recursive: true })
  const logFolder = await mkdtemp(join(tmpdir(), 'tarn-forge-build-'))
  try {
    await work(logFolder)
  } finally {
    await removePath(logFolder).catch(reportUnexpected)
  }
}
