import { hasCompiled } from '../build/build-records'
import type { BuildState } from '../build/channels'
import type { PipelineStageResult } from './pipeline'

/** Decides from the response to a build request whether a deploy may go on with its binaries. */
export function judgeBuild(build: BuildState, logLine: (line: string) => void): PipelineStageResult {
  const failed = (detail: string) => ({ ok: false, detail })
  // In these cases `lastResult` belongs to an earlier build.
  if (!build.available || build.refused) return failed(build.unavailableReason ?? 'xppc unavailable')
  if (build.module === null) return failed('build ended with an internal error — see the build output')

  if (build.lastResult?.cancelled) return { ok: false, cancelled: true }
  const result = build.lastResult ?? { errors: 1, exitCode: 0 }
  const [compile, ...laterStages] = build.run?.packages[0]?.stages ?? []
  const { errors } = result
  // With labels or reports to build, the result's exit code isn't the compiler's own.
  const exitCode = compile?.exitCode ?? result.exitCode
  if (!hasCompiled({ exitCode, errors }))
    return failed(
      errors > 0 ? `build failed (${errors} errors)` : 'build did not finish — see the build output',
    )
  if (exitCode !== 0) {
    logLine(`deploy gate: xppc exited ${exitCode} with 0 errors — continuing (error count is authoritative)`)
    for (const diagnostic of build.diagnostics)
      logLine(`deploy gate: xppc diagnostic verbatim: ${JSON.stringify(diagnostic)}`)
  }
  // Without them, the deploy would deliver the old ones.
  const notBuilt = laterStages.find(({ status }) => status !== 'succeeded')
  return notBuilt
    ? failed(`the ${notBuilt.stage} were not built — see the build output`)
    : { ok: true, lacks: build.lastResult?.lacks }
}
