import type { IPty } from '@lydell/node-pty'

export interface OutputRelay {
  /** Records that the page has processed this many more characters. */
  acknowledge(length: number): void
  /** Reads the remaining output without waiting for acknowledgements. */
  drain(): void
  /** Sends the output that is still waiting for its interval. */
  flush(): void
}

/** Fast programs produce thousands of tiny chunks a second, and every push costs the page a task of its own. */
const BATCH_INTERVAL_MS = 8
/** In characters. A longer backlog would delay keystrokes and the visible effect of Ctrl+C. */
const MAX_UNACKNOWLEDGED = 400_000

/**
 * Sends a terminal's output at once after a quiet period, and otherwise joined into one chunk per interval. From the
 * first acknowledgement on, it pauses the terminal while the page is too far behind.
 */
export function relayOutput(
  pty: Pick<IPty, 'onData' | 'pause' | 'resume'>,
  send: (data: string) => void,
): OutputRelay {
  let pending = ''
  let timer: NodeJS.Timeout | undefined
  let unacknowledged = 0
  let hasReader = false

  pty.onData((data) => {
    pending += data
    unacknowledged += data.length
    if (hasReader && unacknowledged > MAX_UNACKNOWLEDGED) pty.pause()
    if (!timer) flush()
  })

  return {
    acknowledge(length) {
      hasReader = true
      unacknowledged -= length
      if (unacknowledged <= MAX_UNACKNOWLEDGED) pty.resume()
    },
    drain() {
      hasReader = false
      pty.resume()
    },
    flush,
  }

  function flush() {
    clearTimeout(timer)
    timer = undefined
    if (!pending) return
    send(pending)
    pending = ''
    timer = setTimeout(flush, BATCH_INTERVAL_MS)
  }
}
