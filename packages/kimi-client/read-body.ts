/**
 * Yields the body of a `fetch` response until it ends or `signal` aborts, which rejects. Passing the signal to `fetch`
 * is not enough: on Node 20, a garbage collection can disconnect it from a response that is still arriving.
 */
export async function* readBody({ body }: Response, signal: AbortSignal): AsyncGenerator<Uint8Array> {
  if (!body) return
  const reader = body.getReader()
  // The body may have failed already, which the loop reports.
  const cancel = () => void reader.cancel().catch(() => {})
  signal.addEventListener('abort', cancel)
  try {
    for (;;) {
      signal.throwIfAborted()
      const { done, value } = await reader.read()
      signal.throwIfAborted()
      if (done) return
      yield value
    }
  } finally {
    signal.removeEventListener('abort', cancel)
    cancel()
  }
}
