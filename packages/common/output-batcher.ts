/** A push for each of thousands of lines or tokens would block the page. */
const BATCH_DELAY_MS = 30

/** Joins the text that is written within a short time into one call of `send`. */
export function createOutputBatcher(send: (text: string) => void) {
  let pending = ''
  let timer: ReturnType<typeof setTimeout> | undefined

  function flush() {
    clearTimeout(timer)
    timer = undefined
    if (pending) send(pending)
    pending = ''
  }

  return {
    flush,
    write(text: string) {
      pending += text
      timer ??= setTimeout(flush, BATCH_DELAY_MS)
    },
  }
}
