/*
 * Turns the outcomes of builds and the plan of a project compile into short texts. A plain run is
 * described from its stage and the compiler's result, an extended run from the outcomes of its
 * packages, and both share the helpers for counts and seconds. The conditions stand in order of
 * precedence, so moving one changes what is reported when several apply.
 */
import type { CompileResult } from '@tarn-forge/compile-bridge/types'
import type { ProjectCompilePlan } from '../projects/project-build-scope'
import type { BuildPackageOutcome, BuildPackageStatus, BuildResult, BuildStageOutcome } from './channels'

export const COMPILE_CANCELLED = 'Build cancelled by user — the compile did not finish'

/** The last line of a plain run. */
export function legacyPackageSummary(
  stage: BuildStageOutcome,
  result: CompileResult,
  upToDate: boolean,
): string {
  // This comes before the exit code, so that a cancelled compile isn't reported as failed if it
  // also ends with a code other than 0.
  if (stage.status === 'cancelled') return COMPILE_CANCELLED
  if (result.exitCode !== 0)
    return `Build FAILED — xppc exited with code ${result.exitCode} — ${counts(stage)}`
  // An exit code of 0 isn't enough: errors counted in the stage still make it a failure.
  if (stage.errors > 0) return `Build FAILED — ${counts(stage)}`
  if (upToDate) return 'Build succeeded — 0 files compiled (model up to date; xppc elapsed 00:00:00)'
  // The compiler's own time wins, even if it is 0.
  const seconds = result.xppcElapsedSeconds ?? toSeconds(result.durationMs)
  return `Build succeeded — ${stage.warnings} warning(s) — compiled in ${seconds}s`
}

/** How a tool's stage ended, for the lines of an extended run. */
export function stageSummary(stage: BuildStageOutcome): string {
  if (stage.status === 'cancelled') return 'cancelled'
  return stage.status === 'failed' ? `FAILED — ${counts(stage)}` : `succeeded — ${stage.warnings} warning(s)`
}

/** The last line of an extended run. */
export function summaryLine(packages: BuildPackageOutcome[], result: BuildResult): string {
  const named = (wanted: BuildPackageStatus) =>
    packages.filter(({ status }) => status === wanted).map(({ module }) => module)
  const total = packages.length
  // One cancelled package decides the line: with one succeeded, one failed and one cancelled, it
  // says `1/3 package(s) finished` and leaves out the failure.
  if (named('cancelled').length > 0)
    return `Build cancelled by user — ${named('succeeded').length}/${total} package(s) finished`
  const skipped = named('skipped').length
  if (skipped > 0) return `Build STOPPED — queue timeout budget exhausted — ${skipped} package(s) skipped`
  const failed = named('failed')
  if (failed.length > 0)
    return `Build FAILED — ${failed.length}/${total} package(s) failed (${failed.join(', ')}) — ${counts(result)}`
  if (result.upToDate) return `Build succeeded — all ${total} package(s) up to date`
  return `Build succeeded — ${total} package(s), ${result.warnings} warning(s) — built in ${toSeconds(result.durationMs)}s`
}

export function describeNotRun({ notRun }: BuildResult): string | undefined {
  // If `notRun` is undefined, so is the result.
  return notRun && `not run, because the tool is missing: ${notRun.join(', ')}`
}

/** What a project build is going to compile. */
export function compilePlanSummary({ reason, counts }: ProjectCompilePlan, elementCount: number): string {
  if (reason) return reason
  const { tables, classes, queries, forms, enums } = counts
  // The number counts the project's enums, although the compile takes in those of the whole
  // module.
  const enumNote =
    enums > 0 ? `, + all module enums (-enums is module-coarse: ${enums} project enum(s) present)` : ''
  return (
    `element-scoped compile of ${elementCount} element(s) — ` +
    `${tables} table(s), ${classes} class(es), ${queries} query(ies), ${forms} form(s)${enumNote}`
  )
}

function toSeconds(milliseconds: number): number {
  // Rounds to the nearest second: 1499 ms gives 1, 1500 ms gives 2, and 400 ms gives 0.
  return Math.round(milliseconds / 1000)
}

function counts({ errors, warnings }: { errors: number; warnings: number }): string {
  return `${errors} error(s), ${warnings} warning(s)`
}
