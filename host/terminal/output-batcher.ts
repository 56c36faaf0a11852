/** Fast programs produce thousands of tiny chunks a second, and every push costs the page a task of its own. */
const BATCH_INTERVAL_MS = 16

/** Sends output at once after a quiet period, and otherwise joined into one chunk per interval. */
export function createOutputBatcher(send: (data: string) => void) {
  let pending = ''
  let timer: NodeJS.Timeout | undefined

  return {
    add(data: string) {
      pending += data
      if (!timer) flush()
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
