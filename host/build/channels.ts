import type { ToolDiagnostic, ToolTask } from '@tarn-forge/compile-bridge/types'

export type BuildTask = ToolTask & Pick<BuildDiagnostic, 'textHash' | 'found'>

/** A flag is on only when it is `true`. The last five make a run extended, as does a second package. */
export interface BuildOptions {
  /** Compiles only what changed, unless sources were deleted since the last full compile. */
  incremental?: boolean
  /** Writes cross-reference data. */
  xref?: boolean
  runBpChecks?: boolean
  buildReports?: boolean
  buildLabels?: boolean
  /** Adds the packages that the requested ones reference, transitively. */
  buildReferencedPackages?: boolean
  syncDatabase?: boolean
}

/** Limits a build to the elements of a project. */
export interface BuildElementScope {
  projectName: string
  refs: { name: string; axType: string }[]
}

export interface BuildRequest {
  /** Package names. Their order is kept wherever references don't decide. */
  modules: string[]
  options?: BuildOptions
  /** Ignored unless exactly one package is requested. */
  elements?: BuildElementScope
}

export interface BuildDiagnostic extends ToolDiagnostic {
  /** "xppc", "xppbp", "reportsc" or "LabelC". */
  source: string
  /** The package that was being built. */
  module: string
  /** For pages: the `textHash` of the file's text in which the line was counted. Later edits can move it. */
  textHash?: string
  /** For pages: the same for the text that the tool has read, if the file has changed since. */
  found?: { line: number; textHash: string }
}

export type BuildStage = 'compile' | 'bp' | 'reports' | 'labels' | 'sync'
export type BuildPackageStatus = 'pending' | 'active' | 'succeeded' | 'failed' | 'cancelled' | 'skipped'

export interface BuildStageOutcome {
  stage: BuildStage
  /** "unavailable" means that the stage's tool is missing. */
  status: BuildPackageStatus | 'unavailable'
  errors: number
  warnings: number
  durationMs: number
  /** Null until the stage has run. */
  exitCode: number | null
}

export interface BuildPackageOutcome {
  module: string
  status: BuildPackageStatus
  stages: BuildStageOutcome[]
  /** Whether the compiler found nothing to compile. Absent until a compile has ended without being cancelled. */
  upToDate?: boolean
  durationMs?: number
}

export interface BuildRun {
  options: BuildOptions
  orderingNote: string | null
  /** In build order. */
  packages: BuildPackageOutcome[]
}

export interface BuildResult {
  /** The package's name, or "<n> package(s)" for an extended run. */
  module: string
  errors: number
  warnings: number
  /** The number of diagnostics about referenced modules. */
  envCount: number
  durationMs: number
  /** The compiler's own for a plain run; otherwise 1 if a package failed, -1 if cancelled, else 0. */
  exitCode: number
  cancelled?: true
  upToDate: boolean
  /** Names the files that could not be saved before the build, as "without the unsaved changes of …". */
  lacks?: string
  /** The requested steps whose tool is missing, such as "BP checks". */
  notRun?: string[]
}

export interface BuildState {
  building: boolean
  /** The package being built, or built last. Null after a run that lacked its compiler or project, or had an internal error. */
  module: string | null
  /** False from a run that found no compiler until one finds it. */
  available: boolean
  /** Why there is no compiler. The response to a refused start has "a build is already running" here instead. */
  unavailableReason: string | null
  /** Set only in the response to a start that was refused because another build is running. */
  refused?: true
  /** Set in pushes to the windows that didn't start the build. */
  isOtherWindow?: true
  /** The result of the last run that reached its queue. */
  lastResult: BuildResult | null
  /**
   * Those of this run; for pages, those of the last build of each package. Empty in pushes while `building` is true,
   * like `tasks`: the lists can be many megabytes.
   */
  diagnostics: BuildDiagnostic[]
  /** Set for pages while another metadata folder is open than the one that was built last. */
  builtFolder?: string
  /** Extended runs only, like `tasks`. */
  run?: BuildRun
  tasks?: BuildTask[]
}

export interface BuildFindings {
  diagnostics: BuildDiagnostic[]
  tasks: BuildTask[]
}

export interface BuildOutputChunk {
  text: string
  /** True for the periodic line that shows a silent build is still running. */
  heartbeat: boolean
}

export interface BuildRequests {
  'build:state': () => BuildState
  /** Responds when the run has ended, or at once if another one is running. A string names one package. */
  'build:start': (request: BuildRequest | string) => BuildState
  /** Acknowledges "build:save-dirty" with the number of files that this page saved, and the names of the others. */
  'build:save-dirty-done': (token: number, savedCount: number, unsaved?: string[]) => true
}
export interface BuildPushes {
  'build:state': (state: BuildState) => void
  'build:output': (chunk: BuildOutputChunk) => void
  /** Has all findings in the files with these URIs, in place of the former ones. The files have changed on disk. */
  'build:findings': (change: BuildFindings & { files: string[] }) => void
  /** Sent at the end of every run that reached its queue. */
  'build:done': (result: BuildResult) => void
  /** The build waits until the pages have saved their changed documents. */
  'build:save-dirty': (request: { token: number }) => void
}

export interface BuildOrderResult {
  /** Package names in build order. */
  ordered: string[]
  /** The packages that were added because a requested one references them, in the order found. */
  addedFromClosure: string[]
  /** Names dependency cycles and packages without a descriptor. */
  note: string | null
}
