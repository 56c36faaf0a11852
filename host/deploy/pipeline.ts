import { once } from 'node:events'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { BuildOutput } from '../build/build-output'
import type { DeployOutcome, DeployStageRecord } from '../deploy-ledger/channels'
import type { HostContext } from '../host-context'
import { createLongRunningOperation, type LroHandle } from '../operations/long-running-operation'
import type { PipelineState } from './channels'
import { detachedMessage } from './detached-message'

export interface PipelineStageResult {
  ok: boolean
  /** Why the stage failed. */
  detail?: string
  /** The user has cancelled the stage itself, such as its build, which cancels the deploy. */
  cancelled?: true
  /** What the stage left out though it succeeded. It is repeated at the end, where it isn't lost among the output. */
  lacks?: string
  /** The server's identifiers of the operations that the stage started. */
  correlationIds?: string[]
}

export interface PipelineStageSpec {
  name: string
  /**
   * A local stage, the default, is awaited to its end. A remote stage waits for a server operation that can't be
   * cancelled from here, so a cancel only stops waiting for it.
   */
  kind?: 'local-exec' | 'remote-async'
  /** The folder of the compiled packages, if the stage has to hold them: see `useCompiledOutput`. */
  compiledOutput?: string
  /**
   * `signal` is aborted when the stage must stop what it started: by a second cancel, or once it is detached.
   * `waitSignal` is aborted by the first cancel, which ends a stage that is still waiting to start.
   */
  run(signal: AbortSignal, link: LinkOperation, waitSignal: AbortSignal): Promise<PipelineStageResult>
}

/** Receives the server's identifier of an operation as soon as it is known, since the stage may be detached. */
export type LinkOperation = (correlationId: string) => void

export interface PipelineRunInfo {
  /** While the run goes on: what its outcome is if the application ends now. The same holds for `error`. */
  outcome: DeployOutcome
  /** The process that runs it, until it has ended. */
  processId?: number
  /** When the run began, until it has ended. */
  ts?: string
  opId: string
  correlationIds: string[]
  error: string | null
  durationMs?: number
  stages: DeployStageRecord[]
}

export interface PipelineRunSpec {
  module: string
  /** The environment, as the user knows it. */
  target: string
  /** Returns the reason for refusing the run, or null. The signal is that of the stages. */
  preflight(signal: AbortSignal): Promise<string | null>
  stages: PipelineStageSpec[]
  /** Called when the run begins, when a stage begins, and when the server reports an operation. */
  onProgress(info: PipelineRunInfo): void
  /** Called once for every run that wasn't refused as busy. It is awaited, and its failure changes nothing. */
  onTerminal(info: PipelineRunInfo): Promise<void>
}

export interface PipelineDeps extends Pick<HostContext, 'log' | 'operations' | 'useCompiledOutput'> {
  onState(state: PipelineState): void
  /** Where the user reads what the run does. */
  output: Pick<BuildOutput, 'line' | 'startHeartbeat'>
}

interface Run {
  spec: PipelineRunSpec
  startedAt: number
  handle: LroHandle
  /** Stops the running stage. */
  stopping: AbortController
  state: PipelineState
  /** The running stage. */
  current?: { stage: PipelineStageSpec; record: DeployStageRecord }
  correlationIds: Set<string>
  records: DeployStageRecord[]
}

const END_STAGES = { succeeded: 'done', failed: 'failed', cancelled: 'cancelled', detached: 'cancelled' }
type EndOutcome = keyof typeof END_STAGES

const INTERRUPTED = 'Tarnforge ended before this deploy had finished.'

/** Runs the stages of one deploy at a time, as an operation of the given kind in the task center. */
export function createPipelineExecutor(
  kind: string,
  { log, operations, useCompiledOutput, onState, output }: PipelineDeps,
) {
  let stopping = new AbortController()
  const stopStage = () => stopping.abort()
  const operation = createLongRunningOperation({
    channel: 'aos',
    kind,
    log,
    registry: operations,
    asksBeforeQuit: true,
    onCancelAgain: stopStage,
  })
  let current = idleState(null)

  return {
    getState: () => current,
    /** Stops the run and its current stage, or detaches it. */
    cancel() {
      operation.cancel()
      stopStage()
    },
    run,
  }

  /** Never rejects: every outcome is a state. */
  async function run(spec: PipelineRunSpec): Promise<PipelineState> {
    const begun = operation.begin(spec.module, { label: `Deploy ${spec.module} to ${spec.target}` })
    if (!begun.ok) return { ...structuredClone(current), error: 'a deploy is already running' }
    const { handle } = begun
    const state = idleState(spec.module)
    const correlationIds = new Set<string>()
    const records: DeployStageRecord[] = []
    const startedAt = Date.now()
    current = state
    stopping = new AbortController()

    const run: Run = { spec, startedAt, handle, stopping, state, correlationIds, records }
    reportProgress(run)
    const [outcome, error] = await runStages(spec, run).catch(
      (thrown: unknown) => ['failed', messageOf(thrown)] as const,
    )
    state.error = error
    enterStage(state, END_STAGES[outcome])
    operation.finish(handle, outcome === 'detached' ? 'cancelled' : outcome, error ?? '')
    await spec
      .onTerminal({
        outcome,
        opId: handle.opId,
        correlationIds: [...correlationIds],
        error,
        durationMs: Date.now() - startedAt,
        stages: records,
      })
      .catch(reportUnexpected)
    return state
  }

  async function runStages(spec: PipelineRunSpec, run: Run): Promise<[EndOutcome, error: string | null]> {
    const { handle, state, stopping } = run
    const refusal = await spec.preflight(stopping.signal)
    // A stopped check proves nothing.
    if (refusal && !stopping.signal.aborted) return ['failed', refusal]

    let lacks: string | undefined
    for (const stage of spec.stages) {
      const { name } = stage
      enterStage(state, name)
      operation.update(handle, { progress: name })
      if (handle.cancelled) return ['cancelled', null]
      const result = await recordStage(stage, run)
      state.steps.push({ name, ok: result !== 'detached' && result.ok })
      if (result === 'detached') return ['detached', detachedMessage(`"${name}"`, [...run.correlationIds])]
      for (const id of result.correlationIds ?? []) linkCorrelation(run, id)
      if (!result.ok) return handle.cancelled ? ['cancelled', null] : ['failed', failureOf(name, result)]
      lacks ??= result.lacks
    }
    if (lacks) output.line(`warning: this deploy is ${lacks}`)
    return ['succeeded', null]
  }

  async function recordStage(stage: PipelineStageSpec, run: Run) {
    const { handle, stopping, state, records } = run
    const { name, kind: stageKind } = stage
    const title = `${kind} of ${state.module}: ${name}`
    output.line(`${title}…`)
    // The build writes its own progress.
    const stopHeartbeat = name === 'build' ? undefined : output.startHeartbeat(() => title)
    const startedAt = Date.now()
    const record: DeployStageRecord = { name, outcome: 'interrupted' }
    records.push(record)
    run.current = { stage, record }
    reportProgress(run)
    try {
      const result = await (stageKind === 'remote-async'
        ? runRemoteStage(stage, run)
        : runLocalStage(stage, run))
      if (result !== 'detached' && result.cancelled && !handle.cancelled) operation.cancel()
      if (result === 'detached') record.outcome = 'detached'
      else if (result.ok) record.outcome = 'succeeded'
      else if (handle.cancelled) record.outcome = 'cancelled'
      else Object.assign(record, { outcome: 'failed', detail: failureOf(name, result) })
      return result
    } catch (error) {
      if (stopping.signal.aborted) {
        record.outcome = 'cancelled'
        return { ok: false }
      }
      Object.assign(record, { outcome: 'failed', detail: messageOf(error) })
      throw error
    } finally {
      stopHeartbeat?.()
      run.current = undefined
      record.durationMs = Date.now() - startedAt
      const reason = record.detail ? ` — ${record.detail}` : ''
      output.line(`${title} ${record.outcome} after ${Math.round(record.durationMs / 1000)}s${reason}`)
    }
  }

  function enterStage(state: PipelineState, stage: string) {
    state.stage = stage
    try {
      onState(structuredClone(state))
    } catch (error) {
      reportUnexpected(error)
    }
  }

  function startStage(stage: PipelineStageSpec, run: Run) {
    return stage.run(run.stopping.signal, (id) => linkCorrelation(run, id), run.handle.signal)
  }

  async function runLocalStage(stage: PipelineStageSpec, run: Run) {
    const { compiledOutput: folder, name } = stage
    if (folder === undefined) return startStage(stage, run)
    const use = {
      folder,
      name: `the ${name} step of the ${kind} of ${run.state.module}`,
      signal: run.handle.signal,
      onWait(reason: string | null) {
        operation.update(run.handle, { progress: reason ?? name })
        if (reason) output.line(reason)
      },
    }
    const result = await useCompiledOutput(use, () => startStage(stage, run))
    return result === 'cancelled' ? { ok: false } : result
  }

  async function runRemoteStage(stage: PipelineStageSpec, run: Run) {
    const detached = once(run.handle.signal, 'abort').then(() => 'detached' as const)
    const running = startStage(stage, run)
    const result = await Promise.race([detached, running])
    if (result === 'detached') run.stopping.abort()
    return result
  }

  function linkCorrelation(run: Run, id: string) {
    const { handle, correlationIds } = run
    const { opId } = handle
    // A detached stage can still report something, but its run is in the ledger.
    if (id.trim() === '' || correlationIds.has(id) || operation.activeOpId !== opId) return
    correlationIds.add(id)
    operation.log('info', `${kind} correlation: local opId ${opId} ↔ server ${id}`, opId)
    reportProgress(run)
  }
}

function reportProgress({ spec, startedAt, handle, current, correlationIds, records }: Run) {
  const ids = [...correlationIds]
  const isRemote = current?.stage.kind === 'remote-async'
  const outcome = isRemote && ids.length > 0 ? 'detached' : 'interrupted'
  if (current) current.record.outcome = outcome
  try {
    spec.onProgress({
      outcome,
      processId: process.pid,
      ts: new Date(startedAt).toISOString(),
      opId: handle.opId,
      correlationIds: ids,
      error: isRemote ? detachedMessage(`"${current.stage.name}"`, ids) : INTERRUPTED,
      stages: records,
    })
  } catch (error) {
    reportUnexpected(error)
  }
}

const failureOf = (name: string, { detail }: PipelineStageResult) => detail || `${name} failed`

export function idleState(module: string | null): PipelineState {
  return { stage: 'idle', module, error: null, steps: [] }
}
