export interface MetadataRoot {
  root: string
  /** The named metadata configuration that the root comes from. */
  configId: string | null
}

type RootSwitchStep = (target: MetadataRoot) => unknown

export const SUPERSEDED = 'superseded by a newer root switch'

/**
 * Points every service at another metadata root, one step after the other. The newest switch wins:
 * an older one stops before its next step, and the newest starts its second step only when nothing
 * of an older one is still under way. So all services end on the same root.
 */
export function createRootSwitch(steps: RootSwitchStep[]): (target: MetadataRoot) => Promise<void> {
  const underWay = new Set<Promise<unknown>>()
  let newest = 0

  return async (target) => {
    const run = ++newest
    for (const [index, step] of steps.entries()) {
      if (index > 0) {
        await Promise.allSettled(underWay)
        if (run !== newest) throw new Error(SUPERSEDED)
      }
      const work = Promise.resolve(step(target))
      underWay.add(work)
      try {
        await work
      } finally {
        underWay.delete(work)
      }
    }
  }
}
