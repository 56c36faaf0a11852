import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { requireString } from '../bridge/arguments'
import type { HostContext } from '../host-context'
import { captureOutput } from './capture-output'

/** Writes what the host prints and the unexpected errors of its pages to the log file. */
export function startErrorLogging({ router, log }: Pick<HostContext, 'router' | 'log'>): void {
  captureOutput(process.stdout, (msg) => log.record({ level: 'info', channel: 'host', msg }))
  captureOutput(process.stderr, (msg) => log.record({ level: 'error', channel: 'host', msg }))
  // The windows may hold unsaved text, so an unhandled error must not exit the process.
  process.on('unhandledRejection', reportUnexpected)
  process.on('uncaughtException', reportUnexpected)

  router.on('page:error', (_from, text) => {
    log.record({ level: 'error', channel: 'page', msg: requireString(text, 'page:error needs a text') })
  })
}
