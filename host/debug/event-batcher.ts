import { createOutputBatcher } from '@tarn-forge/common/output-batcher'
import { fieldsOf } from '@tarn-forge/common/type-guards'
import type { DebugAdapterEvent } from './channels'

/** Joins consecutive output of one category. All other events are sent at once, after the output before them. */
export function createEventBatcher(send: (event: DebugAdapterEvent) => void) {
  let category: unknown
  const batch = createOutputBatcher((output) => send({ event: 'output', body: { category, output } }))

  return {
    flush: batch.flush,
    push(event: DebugAdapterEvent) {
      const body = fieldsOf(event.body)
      const text = event.event === 'output' && typeof body.output === 'string' ? body.output : undefined
      if (text === undefined || body.category !== category) batch.flush()
      if (text === undefined) return send(event)
      category = body.category
      batch.write(text)
    },
  }
}
