/*
 * Compiles one package with xppc and turns what the run leaves behind into a result. `runCompiler`
 * gives `runTool` a plan of one invocation, which pairs the arguments with `readFindings` to judge
 * the logs and the console output. The elapsed time is then parsed from that same console output.
 */
import { logSwitches, readDiagnosticLogs, type ToolFindings } from './read-logs'
import { createOutputFolder, runTool } from './run-tool'
import type { CompileOptions, CompileResult } from './types'

const ELAPSED = /Elapsed time: (\d+):(\d\d):(\d\d)/
const COMPLETED = /compilation completed/i
const NEEDS_FULL_COMPILE = 'has not been successfully compiled since it was last changed'

/** Compiles one package into its `bin` folder. It rejects only if the temporary log folder can't be used. */
export async function runCompiler(options: CompileOptions): Promise<CompileResult> {
  const result = await runTool(options.xppcPath, options, async (paths) => {
    const { folders, moduleName } = paths
    const output = await createOutputFolder(paths, 'bin')
    const args = (logFolder: string) => [
      `-metadata=${folders.sources}`,
      `-compilermetadata=${folders.compiled}`,
      `-modelmodule=${moduleName}`,
      `-output=${output}`,
      ...folders.references.map((folder) => `-referencefolder=${folder}`),
      `-refPath=${output}`,
      ...logSwitches(logFolder),
      ...(options.extraArgs ?? []),
    ]
    return [{ args, readFindings }]
  })
  return { ...result, xppcElapsedSeconds: parseElapsedSeconds(result.stdout) }
}

/** Whether an incremental compile met an element that only a full compile brings up to date. */
export function asksForFullCompile({ diagnostics, stdout }: CompileResult): boolean {
  // Both places are searched because the diagnostics may come from a log file while the sentence
  // stands only on the console, or the other way round.
  return (
    stdout.includes(NEEDS_FULL_COMPILE) ||
    diagnostics.some(({ message }) => message.includes(NEEDS_FULL_COMPILE))
  )
}

async function readFindings(logFolder: string, output: string): Promise<ToolFindings> {
  const findings = await readDiagnosticLogs(logFolder, output)
  // Console output without diagnostics proves nothing by itself, since a run that broke off early
  // looks the same. It counts only with a closing message or an elapsed time.
  const hasResult =
    findings.diagnosticsSource !== 'stdout' ||
    findings.diagnostics.length > 0 ||
    COMPLETED.test(output) ||
    ELAPSED.test(output)
  return hasResult ? findings : { problem: 'exited without a log or a result', ...findings }
}

function parseElapsedSeconds(stdout: string): number | null {
  const [, hours, minutes, seconds] = ELAPSED.exec(stdout) ?? []
  // `hours` is still a string here, so "0" is truthy: `0:01:05` gives 65, and null is left for
  // output without a time.
  return hours ? Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds) : null
}
