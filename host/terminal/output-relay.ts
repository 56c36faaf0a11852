import type { IPty } from '@lydell/node-pty'
import { skipUnseenLines, visibleLines } from '@tarn-forge/common/skip-unseen-lines'

export interface OutputRelay {
  /** Records that the page has processed the oldest chunk that it had not acknowledged yet. */
  acknowledge(): void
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
 * first acknowledgement on, it pauses the terminal while the page is too far behind. Lines that the page could not
 * show anyway are left out, because receiving text costs a page more than parsing it.
 */
export function relayOutput(
  pty: Pick<IPty, 'onData' | 'pause' | 'resume' | 'rows'>,
  send: (data: string) => void,
): OutputRelay {
  let pending = ''
  let timer: NodeJS.Timeout | undefined
  let unacknowledged = 0
  /** The original lengths of the chunks that the page has not acknowledged. */
  const sentLengths: number[] = []
  let hasReader = false

  pty.onData((data) => {
    pending += data
    unacknowledged += data.length
    if (hasReader && unacknowledged > MAX_UNACKNOWLEDGED) pty.pause()
    if (!timer) flush()
  })

  return {
    acknowledge() {
      hasReader = true
      unacknowledged -= sentLengths.shift() ?? 0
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
    sentLengths.push(pending.length)
    send(skipUnseenLines(pending, visibleLines(pty.rows)))
    pending = ''
    timer = setTimeout(flush, BATCH_INTERVAL_MS)
  }
}
