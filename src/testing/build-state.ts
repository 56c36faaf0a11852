import type { BuildState } from '../../host/build/channels'

/** The state of a build service that has never run, with the given changes. */
export function buildState(changes: Partial<BuildState> = {}): BuildState {
  return {
    building: false,
    module: null,
    available: true,
    unavailableReason: null,
    lastResult: null,
    diagnostics: [],
    ...changes,
  }
}
