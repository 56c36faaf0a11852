import type { DeployOutcomeRecord } from '../deploy-ledger/ledger-entry'
import type { PipelineDeps, PipelineStageResult } from './pipeline'

/** What both deploy pipelines need. */
export interface DeployContext extends PipelineDeps {
  getAotRoot(): string
  /** The name of the active metadata configuration. */
  configId(): string | null
  build(module: string, signal: AbortSignal): Promise<PipelineStageResult>
  onOutput(text: string): void
  recordOutcome(record: DeployOutcomeRecord): void
}

/** The result of a stage that would otherwise use other binaries, or reach another server, than the user confirmed. */
export const ENVIRONMENT_CHANGED = {
  ok: false,
  detail: 'the environment profile or the metadata folder changed during the deploy — deploy again',
} as const
