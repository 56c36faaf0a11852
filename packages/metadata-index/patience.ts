import type { MetadataSearchHit } from './rows'

/** Whoever asks the index next waits until a search is done. */
const PATIENCE_MS = 3000

/** A search was ended, since it found nothing more. */
export class UnfinishedSearchError extends Error {
  override name = 'UnfinishedSearchError'
  /** What it had found before. */
  hits: MetadataSearchHit[] = []
  constructor() {
    super('nothing more was found in 3 seconds; a longer text is found sooner')
  }
}

/** Lets a search go on for as long as it finds something. */
export interface Patience {
  renew(): void
  /** Fails when there has been nothing for too long. */
  check(): void
}

export function createPatience(): Patience {
  let end = performance.now() + PATIENCE_MS
  return {
    renew() {
      end = performance.now() + PATIENCE_MS
    },
    check() {
      if (performance.now() > end) throw new UnfinishedSearchError()
    },
  }
}
