import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'

export interface MetadataRoot {
  root: string
  /** The named metadata configuration that the root comes from. */
  configId: string | null
}

type RootSwitchStep = (target: MetadataRoot) => unknown

/** Moves all services to another metadata root. */
export interface RootSwitch {
  /** Adds a step to every later switch. Steps run in the order they were added; each waits for the one before. */
  addStep(step: RootSwitchStep): void
  /**
   * Runs all steps. A failing step doesn't stop the others, which would leave their services on the old root;
   * the switch then rejects with the first error. It rejects with `SUPERSEDED` when a newer switch takes over.
   */
  hotSwapRoot(root: string, configId: string | null): Promise<void>
}

export const SUPERSEDED = 'superseded by a newer root switch'

/**
 * The newest switch wins: an older one stops before its next step, and the newest starts its second step only
 * when no step of an older one is still running. So all services end on the same root.
 */
export function createRootSwitch(): RootSwitch {
  const steps: RootSwitchStep[] = []
  const running = new Set<Promise<unknown>>()
  const switches = createLatest()

  return {
    addStep: (step) => void steps.push(step),
    async hotSwapRoot(root, configId) {
      const isNewest = switches.begin()
      const errors: unknown[] = []
      for (const [index, step] of steps.entries()) {
        if (index > 0) {
          await Promise.all(running)
          if (!isNewest()) throw new Error(SUPERSEDED)
        }
        const work = (async () => step({ root, configId }))().catch((error) => errors.push(error))
        running.add(work)
        await work
        running.delete(work)
      }
      for (const error of errors.slice(1)) reportUnexpected(error)
      if (errors.length > 0) throw errors[0]
    },
  }
}
