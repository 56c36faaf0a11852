import { refuse } from '@tarn-forge/common/ipc-result'
import type { RequestChannel } from './channels'

/** Responses for services that aren't built yet. Remove a service's entries when it is added. */
const unavailable: Readonly<Record<string, unknown>> = {
  'deployLedger:list': { runs: [], total: 0, offset: 0, limit: 50 },
  'deployLedger:reveal': refuse('no deployment ledger yet'),
} satisfies Partial<Record<RequestChannel, unknown>>

/** Returns the "unavailable" response of a channel without a handler, or throws if the channel has none. */
export function fallbackResponse(channel: string): unknown {
  if (Object.hasOwn(unavailable, channel)) return unavailable[channel]
  throw new Error(`nothing answers "${channel}" yet`)
}
