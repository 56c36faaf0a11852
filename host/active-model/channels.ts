/** The model that new extensions go into, and where that comes from. */
export interface ActiveModelAnchor {
  /** Null when there is none. */
  activeModel: string | null
  source: 'project' | 'setting' | null
  /** This and the path are given when an active project decides. */
  projectName?: string
  /** Relative to the workspace folder, with "/". */
  projectRelPath?: string
}

export interface ActiveModelRequests {
  'activemodel:get': () => ActiveModelAnchor
  /** Null clears the setting. An active project still decides before it. */
  'activemodel:set': (model: string | null) => ActiveModelAnchor
}
