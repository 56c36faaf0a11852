import type { BuildState } from '../build/channels'

/** Returns the error count of the model's compile in the last build, or undefined if that didn't cover it. */
export function lastBuildOutcome({ lastResult, run }: BuildState, model: string) {
  if (!lastResult) return undefined
  const stages = run?.packages.find(({ module }) => module === model)?.stages
  const plainResult = lastResult.module === model ? lastResult : undefined
  const compile = run ? stages?.find(({ stage }) => stage === 'compile') : plainResult
  // A compile that was cancelled or timed out has no errors, but leaves half-written binaries.
  return compile && { errors: Math.max(compile.errors, compile.exitCode === -1 ? 1 : 0) }
}

/** Returns the packages that a running build is working on or has yet to build. */
export function packagesBeingBuilt({ building, module, run }: BuildState): string[] {
  if (!building) return []
  const queued = run?.packages.filter(({ status }) => status === 'pending') ?? []
  return [...(module ? [module] : []), ...queued.map((entry) => entry.module)]
}
