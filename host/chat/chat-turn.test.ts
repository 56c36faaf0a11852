/*
 * Aborts a turn from inside a mutation's preview, the last await before `approve` would be called.
 * The stubbed stream always asks for one tool call, which leads `runTurn` through `runIfAllowed`
 * to that point. The turn must then reject with neither `approve` nor `run` called.
 */
import { expect, test, vi } from 'vitest'
import type { Mutation } from './chat-tools'
import { runTurn, type Turn } from './chat-turn'

test('a turn that is cancelled while a preview is prepared asks for no approval', async () => {
  const controller = new AbortController()
  const approve = vi.fn<Turn['approve']>().mockResolvedValue(true)
  const run = vi.fn<Mutation['run']>()
  const mutation: Mutation = {
    action: 'Change Car.xml',
    isDiff: true,
    async preview() {
      controller.abort()
      return ''
    },
    isCurrent: async () => true,
    mayRun: async () => true,
    run,
  }
  const turn: Turn = {
    tools: { systemPrompt: '', definitions: [], start: async () => mutation, markOutdated: async () => {} },
    signal: controller.signal,
    stream: async (_request, onEvent) =>
      onEvent({ type: 'toolCall', call: { id: '1', name: 'metadata_write', arguments: '' } }),
    // In auto mode the change would run without a preview, so nothing would abort.
    isAutoMode: () => false,
    approve,
    emit() {},
  }
  await expect(runTurn(turn, [])).rejects.toThrow('cancelled')
  expect([approve, run].map(({ mock }) => mock.calls)).toEqual([[], []])
})
