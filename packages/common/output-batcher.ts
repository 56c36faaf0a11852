/** A push for each of thousands of lines or tokens would block the page. */
const BATCH_DELAY_MS = 30

/** Joins the text that is written within a short time into one call of `send`. */
export function createOutputBatcher(send: (text: string) => void) {
  let pending = ''
  let timer: ReturnType<typeof setTimeout> | undefined

  function flush() {
    clearTimeout(timer)
    timer = undefined
    const text = pending
    pending = ''
    if (text) send(text)
  }

  return {
    flush,
    write(text: string) {
      pending += text
      timer ??= setTimeout(flush, BATCH_DELAY_MS)
    },
  }
}
