/*
 * Turns tool events and finished deploy records into entries of one status channel. `toolEvent`
 * logs while the tool runs, and `outcome` sums up a run from its ledger record.
 */
import { UDE_DEPLOY_CHANNEL } from '@tarn-forge/common/deploy-log'
import type { DeployRunRecord } from '../deploy-ledger/ledger-entry'
import type { StatusStore } from '../status/status-store'
import type { PacOutputEvent } from './pac-output'

/**
 * A detached run is a warning and not an error, because its operation may still go on at the
 * server.
 */
const LEVELS = {
  succeeded: 'info',
  detached: 'warn',
  cancelled: 'error',
  failed: 'error',
  interrupted: 'error',
}

/** Writes the records that the page shows as the "UDE operation log". */
export function createOperationLog(status: Pick<StatusStore, 'logChannelEntry'>) {
  return {
    toolEvent({ kind, text }: PacOutputEvent) {
      status.logChannelEntry(
        UDE_DEPLOY_CHANNEL,
        kind === 'correlation'
          ? { msg: `server correlation id: ${text}`, correlationIds: [text] }
          : { level: kind === 'error' ? 'error' : 'info', msg: text },
      )
    },
    // A null `opId` and an empty identifier list both become undefined, so the entry carries no
    // empty values.
    outcome({ outcome, model, envUrl, error, opId, correlationIds }: DeployRunRecord) {
      status.logChannelEntry(UDE_DEPLOY_CHANNEL, {
        level: LEVELS[outcome],
        msg: `deploy ${outcome}: ${model} → ${envUrl}${error ? ` — ${error}` : ''}`,
        opId: opId ?? undefined,
        correlationIds: correlationIds?.length ? correlationIds : undefined,
      })
    },
  }
}
