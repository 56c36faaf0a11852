// The ledger is one JSON file: that of the workspace, in its `.tarn-forge/`, or without a workspace that of the
// metadata root, in the data folder. A deploy is recorded from its start. Until its end, the record holds the outcome
// that is true if the application ends first, and the id of the process, by which the history recognises a running
// deploy.
import { existsSync } from 'node:fs'
import { refuse, refuseOnError } from '@tarn-forge/common/ipc-result'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import type { HostContext } from '../host-context'
import { type DeployLedger, initDeployLedger, type LedgerResolvers } from './deploy-ledger'
import { finiteNumber } from './ledger-entry'

export function startDeployLedgerService(
  { shell, router }: HostContext,
  resolvers: Omit<LedgerResolvers, 'userDataDir'>,
): DeployLedger {
  const ledger = initDeployLedger({ ...resolvers, userDataDir: shell.dataFolder })

  router.handle('deployLedger:list', (_from, query) => {
    const { offset, limit, model } = fieldsOf(query)
    return ledger.listDeployHistory({
      offset: finiteNumber(offset),
      limit: finiteNumber(limit),
      model: optionalString(model),
    })
  })
  router.handle('deployLedger:reveal', () =>
    refuseOnError(async () => {
      const path = ledger.resolveLedgerPath()
      if (!existsSync(path)) return refuse('no deployment ledger yet')
      await shell.reveal(path)
      return { ok: true as const }
    }),
  )
  return ledger
}
