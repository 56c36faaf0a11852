import { Worker } from 'node:worker_threads'

/** Indexing creates mostly short-lived objects; with V8's default, the garbage takes 30 MB more and no less time. */
const MAX_YOUNG_GENERATION_MB = 16

/** Starts the built index worker. */
export function startIndexThread(program: string): Worker {
  return new Worker(program, { resourceLimits: { maxYoungGenerationSizeMb: MAX_YOUNG_GENERATION_MB } })
}
