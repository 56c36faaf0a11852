/*
 * Drives the executor with small fake stages and checks what it publishes, records and writes for
 * each way a run can end. Cancels come from the executor, from the operations registry or from a
 * stage's own result, since these take different paths. `onProgress` shows what would be recorded
 * if the application ended at that moment, `onTerminal` the final record.
 */
import { once } from 'node:events'
import { expect, test, vi } from 'vitest'
import { testHost } from '../testing/test-host'
import {
  createPipelineExecutor,
  type LinkOperation,
  type PipelineRunInfo,
  type PipelineStageResult,
} from './pipeline'

type Behaviour = 'ok' | 'fails' | 'throws' | 'cancels' | 'is cancelled'

// In the fourth row, s0 cancels but still succeeds, so s1 is published before the cancel is
// noticed, and its throwing function never runs. In the fifth, the cancel comes during the last
// stage, which succeeds, so the run does too.
test.each<[Behaviour[], string[], string, string | null]>([
  [['ok', 'ok'], ['s0', 's1', 'done'], 'succeeded', null],
  [['fails', 'ok'], ['s0', 'failed'], 'failed', 's0 failed'],
  [['throws', 'ok'], ['s0', 'failed'], 'failed', 'broken'],
  [['cancels', 'throws'], ['s0', 's1', 'cancelled'], 'cancelled', null],
  [['ok', 'cancels'], ['s0', 's1', 'done'], 'succeeded', null],
  [['is cancelled', 'throws'], ['s0', 'cancelled'], 'cancelled', null],
])('local stages %j publish %j', async (behaviours, expectedStages, outcome, error) => {
  // Holds just the stages entered during a run; the initial idle state isn't published.
  const published: string[] = []
  const executor = createPipelineExecutor('deploy', {
    ...testHost(),
    output: { line() {}, startHeartbeat: () => () => {} },
    onState: ({ stage }) => published.push(stage),
  })
  const onTerminal = vi.fn(async () => {})
  async function behave(behaviour: Behaviour): Promise<PipelineStageResult> {
    if (behaviour === 'throws') throw new Error('broken')
    if (behaviour === 'cancels') executor.cancel()
    // The stage reports that it was itself cancelled, without any call to the executor, and this
    // must cancel the whole run.
    if (behaviour === 'is cancelled') return { ok: false, cancelled: true }
    return { ok: behaviour !== 'fails' }
  }

  const stages = behaviours.map((behaviour, index) => ({ name: `s${index}`, run: () => behave(behaviour) }))
  await executor.run({
    module: 'A',
    target: 'dev',
    preflight: async () => null,
    stages,
    onProgress() {},
    onTerminal,
  })
  expect(published).toEqual(expectedStages)
  // Comparing the whole list of calls also proves that the run is recorded exactly once.
  expect(onTerminal.mock.calls).toEqual([
    [expect.objectContaining({ outcome, error, opId: expect.any(String), correlationIds: [] })],
  ])
})

// The empty identifier is ignored, so until the cancel that run counts as interrupted. With a real
// one, the server's operation is known to exist and the run counts as detached.
test.each([
  ['4711-abcd', 'detached', 'CONTINUES on the environment'],
  ['', 'interrupted', 'may not have been submitted'],
])(
  'a run is recorded from its start, and detached with the identifier "%s"',
  async (id, outcome, message) => {
    const output = { line() {}, startHeartbeat: () => () => {} }
    const executor = createPipelineExecutor('ude deploy', { ...testHost(), output, onState() {} })
    const onProgress = vi.fn<(info: PipelineRunInfo) => void>()
    const onTerminal = vi.fn(async () => {})
    async function run(signal: AbortSignal, link: LinkOperation): Promise<PipelineStageResult> {
      // Linking a new identifier reports progress at once, so the last call already contains it.
      link(id)
      const { stages, ...info } = onProgress.mock.lastCall![0]
      expect([info, stages]).toMatchObject([
        { outcome, processId: process.pid, error: expect.stringContaining(message) },
        [{ name: 'deploy', outcome }],
      ])
      // The stage is remote, so cancelling only stops the waiting, and the run ends as detached.
      executor.cancel()
      await once(signal, 'abort')
      link('too late')
      return { ok: false }
    }
    const stages = [{ name: 'deploy', kind: 'remote-async' as const, run }]
    const running = executor.run({
      module: 'A',
      target: 'dev',
      preflight: async () => null,
      stages,
      onProgress,
      onTerminal,
    })
    // The run is reported before its first await, thus even before the preflight has answered.
    expect(onProgress).toHaveBeenCalledOnce()
    await running
    const correlationIds = id ? [id] : []
    const error = expect.stringContaining(message)
    // Once cancelled, the outcome is detached even without an identifier; only the message then
    // says that the operation may not have been submitted.
    expect(onTerminal).toHaveBeenCalledWith(
      expect.objectContaining({ outcome: 'detached', correlationIds, error }),
    )
  },
)

test('a second cancel stops the running stage, which is recorded with the reason', async () => {
  const host = testHost()
  const lines: string[] = []
  const output = { line: (text: string) => void lines.push(text), startHeartbeat: () => () => {} }
  const executor = createPipelineExecutor('deploy', { ...host, output, onState() {} })
  const onTerminal = vi.fn(async () => {})
  // Heeds only the stage signal, so a first cancel, which aborts just the wait signal, leaves it
  // running.
  async function hang(signal: AbortSignal): Promise<PipelineStageResult> {
    await once(signal, 'abort')
    return { ok: false, detail: 'exit code -1' }
  }
  const stages = [{ name: 'restart', run: hang }]
  const run = executor.run({
    module: 'A',
    target: 'dev',
    preflight: async () => null,
    stages,
    onProgress() {},
    onTerminal,
  })
  // The line is written as the stage starts. Cancelling earlier could end the run before the stage
  // was recorded.
  await vi.waitFor(() => expect(lines).toEqual(['deploy of A: restart…']))
  const { opId } = host.operations.list()[0]!
  host.operations.cancel(opId)
  expect(host.operations.list()[0]).toMatchObject({ cancelRequested: true, canCancelAgain: true })
  host.operations.cancel(opId)
  // The detail "exit code -1" is merely the effect of the cancel, so it doesn't appear as the
  // error.
  expect(await run).toMatchObject({ stage: 'cancelled', error: null })
  const stage = { name: 'restart', outcome: 'cancelled', durationMs: expect.any(Number) }
  expect(onTerminal).toHaveBeenCalledWith(expect.objectContaining({ outcome: 'cancelled', stages: [stage] }))
  // One line for the start of the stage and one for its end.
  expect(lines).toHaveLength(2)
})

test('a second cancel stops a hanging preflight, whose refusal is not the reason', async () => {
  const host = testHost()
  const output = { line() {}, startHeartbeat: () => () => {} }
  const executor = createPipelineExecutor('deploy', { ...host, output, onState() {} })
  // Resolves with a refusal only after the abort. The executor must disregard it, because a
  // stopped check says nothing about elevation.
  const preflight = (signal: AbortSignal) => once(signal, 'abort').then(() => 'not elevated')
  const stages = [{ name: 'build', run: async () => ({ ok: true }) }]
  const run = executor.run({
    module: 'A',
    target: 'dev',
    preflight,
    stages,
    onProgress() {},
    onTerminal: async () => {},
  })
  // The operation is registered synchronously by `run`, so there is nothing to wait for.
  const { opId } = host.operations.list()[0]!
  host.operations.cancel(opId)
  host.operations.cancel(opId)
  // The steps are empty because the cancel is noticed on entering "build", before its function is
  // called.
  expect(await run).toMatchObject({ stage: 'cancelled', error: null, steps: [] })
})
