// The page imports these types too, so this file must not import anything from Node.

/** Folders whose subfolders are packages. On a machine with a single package store, all of them are that store. */
export interface PackageFolders {
  /** Holds the sources: the metadata root. */
  sources: string
  /** Holds what the tools write for a package: its `bin`, `Resources`, `Reports` and `XppMetadata`. */
  compiled: string
  /** Everything that can hold a referenced package in compiled form, `compiled` included. */
  references: string[]
}

export interface ToolchainInfo {
  /** Null when no compiler was found. */
  xppcPath: string | null
  /** The package store that holds the tools. Empty when no compiler was found. */
  packagesPath: string
  folders: PackageFolders
  /** The names of the package folders that hold sources. */
  models: string[]
  xppbpPath: string | null
  reportscPath: string | null
  labelcPath: string | null
  modelUtilPath: string | null
  /** The platform's template of a deployable package. */
  packageTemplatePath: string | null
}

export interface ToolDiagnostic {
  severity: 'error' | 'warning' | 'info'
  /** For an element, a location such as "dynamics://Class/X/Method/m"; anything else is as the tool wrote it. */
  file?: string
  /** 1-based, counted in the element's assembled X++ source, not in its XML file. */
  line?: number
  column?: number
  message: string
  code?: string
  /** "environment" marks a diagnostic about something that the package references. */
  scope?: 'environment'
}

/** A TODO comment. `file`, `line` and `column` are as in `ToolDiagnostic`. */
export interface ToolTask {
  file?: string
  line?: number
  column?: number
  message: string
  /** Where it was found: "diagnostics" or "output". */
  source: string
}

export interface ToolOptions {
  /** The package's folder name. */
  moduleName: string
  folders: PackageFolders
  timeoutMs?: number
  signal?: AbortSignal
  onOutput?(chunk: string): void
}

export interface CompileOptions extends ToolOptions {
  xppcPath: string
  /** For example "-incremental", "-xref" or "-tables=A,B". */
  extraArgs?: readonly string[]
}

export type StageTool = 'xppbp' | 'reportsc' | 'labelc'

export interface StageToolOptions extends ToolOptions {
  exePath: string
}

export interface ToolResult {
  /**
   * The tool's own exit code; -1 only if it was cancelled, timed out, killed by a signal or never started.
   * The tools can exit 0 after errors, so check `diagnostics` too.
   */
  exitCode: number
  /** Whether the run was stopped through `signal`. */
  cancelled: boolean
  stdout: string
  stderr: string
  diagnostics: ToolDiagnostic[]
  diagnosticsSource: 'xml-log' | 'text-log' | 'stdout'
  durationMs: number
}

export interface CompileResult extends ToolResult {
  /** The compiler's own time: 0 when it compiled nothing, null when unknown. */
  xppcElapsedSeconds: number | null
}

export interface StageToolResult extends ToolResult {
  tool: StageTool
}
