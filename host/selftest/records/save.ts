/** What the save check types into its document, and expects in the file. */
export const SAVE_TEST_TEXT = 'class SaveTest { void run() { info(1); } }\n'
/** The same for the check of a build's save. */
export const DIRTY_BUILD_TEXT = `class S2DirtyBuild {
    void run() {
        info(424242);
    }
}
`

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
