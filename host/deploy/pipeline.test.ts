import { expect, test, vi } from 'vitest'
import { testHost } from '../testing/test-host'
import { createPipelineExecutor, type PipelineStageResult } from './pipeline'

type Behaviour = 'ok' | 'fails' | 'throws' | 'cancels'

test.each<[Behaviour[], string[], string, string | null]>([
  [['ok', 'ok'], ['s0', 's1', 'done'], 'succeeded', null],
  [['fails', 'ok'], ['s0', 'failed'], 'failed', 's0 failed'],
  [['throws', 'ok'], ['s0', 'failed'], 'failed', 'broken'],
  [['cancels', 'throws'], ['s0', 's1', 'cancelled'], 'cancelled', null],
  [['ok', 'cancels'], ['s0', 's1', 'done'], 'succeeded', null],
])('local stages %j publish %j', async (behaviours, expectedStages, outcome, error) => {
  const published: string[] = []
  const executor = createPipelineExecutor(
    'deploy',
    {
      ...testHost(),
      onState: ({ stage }) => published.push(stage),
    },
    () => {},
  )
  const onTerminal = vi.fn(async () => {})
  async function behave(behaviour: Behaviour): Promise<PipelineStageResult> {
    if (behaviour === 'throws') throw new Error('broken')
    if (behaviour === 'cancels') executor.cancel()
    return { ok: behaviour !== 'fails' }
  }

  const stages = behaviours.map((behaviour, index) => ({ name: `s${index}`, run: () => behave(behaviour) }))
  await executor.run({ module: 'A', preflight: async () => null, stages, onTerminal })
  expect(published).toEqual(expectedStages)
  expect(onTerminal.mock.calls).toEqual([[{ outcome, error, opId: expect.any(String), correlationIds: [] }]])
})
