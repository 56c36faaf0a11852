import type { BuildState } from './channels'

/** Returns the packages that a running build is working on or has yet to build. */
export function packagesBeingBuilt({ building, module, run }: BuildState): string[] {
  if (!building) return []
  const queued = run?.packages.filter(({ status }) => status === 'pending') ?? []
  return [...(module ? [module] : []), ...queued.map((entry) => entry.module)]
}
