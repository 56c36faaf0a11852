export interface GitRemoteRecord {
  /** Set, as the only field, when the bridge has no `gitRemote` namespace. */
  missing: true
  shape: boolean
  prefsDefault: boolean
  autoFetchRoundTrip: boolean
  panelPresent: boolean
  branchSegPresent: boolean
}

export interface SourceControlProbes {
  gitRemoteProbe(): GitRemoteRecord
}
