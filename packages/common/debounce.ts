export interface Debounce {
  /** Starts the delay, or restarts it when a run is pending. */
  schedule(): void
  /** Drops the pending run. */
  cancel(): void
  /** Runs now if a run is pending. */
  flush(): void
}

/** Like `Debounce`, with an independent delay for each key. */
export interface KeyedDebounce<Key> {
  schedule(key: Key): void
  cancel(key: Key): void
  flush(key: Key): void
}

/** Calls `run` once `delayMs` have passed since the last `schedule`. */
export function createDebounce(run: () => void, delayMs: number): Debounce {
  const keyed = createKeyedDebounce<null>(() => run(), delayMs)
  return {
    schedule: () => keyed.schedule(null),
    cancel: () => keyed.cancel(null),
    flush: () => keyed.flush(null),
  }
}

/** Calls `run` with a key once `delayMs` have passed since that key was last scheduled. */
export function createKeyedDebounce<Key>(run: (key: Key) => void, delayMs: number): KeyedDebounce<Key> {
  const timers = new Map<Key, ReturnType<typeof setTimeout>>()

  function cancel(key: Key) {
    clearTimeout(timers.get(key))
    timers.delete(key)
  }

  function flush(key: Key) {
    if (!timers.has(key)) return
    cancel(key)
    run(key)
  }

  function schedule(key: Key) {
    cancel(key)
    const timer = setTimeout(() => flush(key), delayMs)
    timers.set(key, timer)
  }

  return { schedule, cancel, flush }
}
