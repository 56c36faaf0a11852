import { reportUnexpected } from './report-unexpected'

interface Cleanup {
  /** Adds a step to undo; after `dispose` it runs at once, so that a slow `await` leaks nothing. */
  add(undo: () => void): void
  /** Runs the steps in reverse order; a second call does nothing. */
  dispose(): void
}

export function createCleanup(report: (error: unknown) => void = reportUnexpected): Cleanup {
  const steps: (() => void)[] = []
  let disposed = false

  function run(undo: () => void) {
    try {
      undo()
    } catch (error) {
      report(error)
    }
  }

  return {
    add(undo) {
      if (disposed) run(undo)
      else steps.push(undo)
    },
    dispose() {
      disposed = true
      for (let undo = steps.pop(); undo; undo = steps.pop()) run(undo)
    },
  }
}
