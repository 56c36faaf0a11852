import { createOutputBatcher } from '@tarn-forge/common/output-batcher'
import type { ChatReplyEvent } from './channels'

/** Returns a function that passes events on in order, with tokens that arrive close together merged into one. */
export function mergeTokens(send: (event: ChatReplyEvent) => void): (event: ChatReplyEvent) => void {
  let requestId = ''
  const tokens = createOutputBatcher((text) => send({ type: 'token', requestId, text }))

  return (event) => {
    if (event.type === 'token') {
      requestId = event.requestId
      tokens.write(event.text)
    } else {
      tokens.flush()
      send(event)
    }
  }
}
