export interface SaveBeforeBuildRecord {
  dirtyBefore: boolean
  titleAfter: string
  state: { available: boolean; lastResult: { exitCode: number | null } | null }
  /** The text that this build added to the build output. */
  output: string
}

/** File names are relative to the metadata root. */
export interface SaveProbes {
  saveTestProbe(fileName: string): { uri: string; dirtyBefore: boolean }
  saveVerifyProbe(): { dirtyAfter: boolean }
  saveBeforeBuildProbe(fileName: string): SaveBeforeBuildRecord
}
