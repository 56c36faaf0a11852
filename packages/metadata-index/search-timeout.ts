import type { MetadataSearchHit } from './rows'

/** A search blocks the worker, so it is aborted after this long without a new hit. */
const TIMEOUT_MS = 3000

/** A search was aborted because it found no further hit in time. */
export class UnfinishedSearchError extends Error {
  override name = 'UnfinishedSearchError'
  /** The hits found before the timeout. */
  hits: MetadataSearchHit[] = []
  constructor() {
    super('nothing more was found in 3 seconds; a longer text is found sooner')
  }
}

/** A timeout that restarts with every hit. */
export interface SearchTimeout {
  restart(): void
  /** Throws an `UnfinishedSearchError` once the timeout has expired. */
  check(): void
}

export function createSearchTimeout(): SearchTimeout {
  let end = performance.now() + TIMEOUT_MS
  return {
    restart() {
      end = performance.now() + TIMEOUT_MS
    },
    check() {
      if (performance.now() > end) throw new UnfinishedSearchError()
    },
  }
}
