import { setUnexpectedReporter } from '@tarn-forge/common/report-unexpected'
import { PAGE_ERROR_CHANNEL } from '../table'
import type { HostConnection } from './host-connection'

/** An error in a timer or a render loop must not fill the log file. */
const MAX_ERRORS_PER_PAGE = 100

/** Sends the page's uncaught errors and unhandled rejections to the host's log, each distinct one once. */
export function forwardErrors(host: HostConnection): void {
  const sent = new Set<string>()

  function forward(error: unknown) {
    // The code editor rejects with "Canceled" whenever it drops pending work, which is no failure.
    if (error instanceof Error && error.name === 'Canceled') return
    const text = (error instanceof Error && error.stack) || String(error)
    if (sent.has(text) || sent.size >= MAX_ERRORS_PER_PAGE) return
    sent.add(text)
    host.send(PAGE_ERROR_CHANNEL, [text])
  }

  window.addEventListener('error', (event) => forward(event.error ?? event.message))
  window.addEventListener('unhandledrejection', (event) => forward(event.reason))
  // The bridge script has its own copy of the reporter, which receives the errors of push listeners. It can't use
  // `reportError` like the page: the browser reduces the errors of an injected script to "Script error."
  setUnexpectedReporter((error) => {
    console.error(error)
    forward(error)
  })
}
