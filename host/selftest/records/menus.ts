/**
 * Declares only types: `MenuProbes` maps each probe's name to the record it returns. Passed as the
 * type argument of `probeRunner`, such a map lets the compiler check names, arguments and results.
 */
export interface FindRecord {
  findVisible: boolean
}

export interface FindInFilesRecord {
  searchVisible: boolean
  sidebarDockVisible: boolean
}

export interface RunBuildRecord {
  opened: boolean
  modelCount: number
  dismissed: boolean
}

export interface SelectionRecord {
  selected: string | null
}

export interface FocusRecord {
  moved: boolean
}

export interface EditorState {
  value: string | null
  selectionText: string | null
  selectionEmpty: boolean | null
  /** The classes of the focused element. */
  activeClass: string | null
  docFocus: boolean
}

/**
 * None of these takes an argument, so they work on whatever the window currently shows.
 */
export interface MenuProbes {
  editFindProbe(): FindRecord
  findInFilesProbe(): FindInFilesRecord
  runBuildProbe(): RunBuildRecord
  editMenuSetupProbe(): SelectionRecord
  editMenuPositionProbe(): { positioned: boolean }
  editMenuSelectAlphaProbe(): SelectionRecord
  editMenuFocusButtonProbe(): FocusRecord
  editMenuStateProbe(): EditorState
}
