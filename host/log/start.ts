import { reportUnexpected, setUnexpectedReporter } from '@tarn-forge/common/report-unexpected'
import { requireString } from '../bridge/arguments'
import type { HostContext } from '../host-context'

/** Writes the unexpected errors of the host and of its pages to the log file. */
export function startErrorLogging({ router, log }: Pick<HostContext, 'router' | 'log'>): void {
  setUnexpectedReporter((error) => {
    console.error(error)
    log.record({
      level: 'error',
      channel: 'host',
      msg: error instanceof Error ? `${error.stack}` : `${error}`,
    })
  })
  // The terminal that started the application may be gone. Reporting that would write to it again, without an end.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
  // The windows may hold unsaved text, so an unhandled error must not exit the process.
  process.on('unhandledRejection', reportUnexpected)
  process.on('uncaughtException', reportUnexpected)

  router.on('page:error', (_from, text) => {
    log.record({ level: 'error', channel: 'page', msg: requireString(text, 'page:error needs a text') })
  })
}
