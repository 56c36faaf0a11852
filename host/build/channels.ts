export interface BuildState {
  building: boolean
  /** The model being built, or built last; null if unknown. */
  module: string | null
  /** How the last finished build ended. */
  lastResult: { module: string } | null
}

export interface BuildRequests {
  /** Builds one model. */
  'build:start': (module: string) => unknown
  /** Acknowledges "build:save-dirty" with the number of documents that this page saved. */
  'build:save-dirty-done': (token: number, savedCount: number) => unknown
}
export interface BuildPushes {
  'build:state': (state: BuildState) => void
  /** The build waits until the pages have saved their changed documents. */
  'build:save-dirty': (request: { token: number }) => void
}

export interface BuildOrderResult {
  /** Package names in build order. */
  ordered: string[]
  /** The packages that were added because a requested one references them, in the order found. */
  addedFromClosure: string[]
  /** Names dependency cycles and packages without a descriptor. */
  note: string | null
}
