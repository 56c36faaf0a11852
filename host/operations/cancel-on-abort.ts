/** Awaits another service's operation, and cancels it if the signal is aborted meanwhile. */
export async function cancelOnAbort<T>(
  signal: AbortSignal,
  cancel: () => void,
  running: Promise<T>,
): Promise<T> {
  signal.addEventListener('abort', cancel)
  return running.finally(() => signal.removeEventListener('abort', cancel))
}
