import type { DeployRunRecord } from '../deploy-ledger/ledger-entry'
import type { PipelineDeps, PipelineStageResult } from './pipeline'

/** What both deploy pipelines need. */
export interface DeployContext extends PipelineDeps {
  /** The name of the active metadata configuration. */
  configId(): string | null
  /** The path of the active project, relative to the workspace folder. */
  activeProject(): string | null
  /** The signals are those of a stage. */
  build(module: string, signal: AbortSignal, waitSignal: AbortSignal): Promise<PipelineStageResult>
  onOutput(text: string): void
  /** Replaces what was recorded of the same run. */
  recordRun(record: DeployRunRecord): void
}
