/** The model that new extensions are created in, and whether a project or the setting selects it. */
export interface ActiveModelAnchor {
  /** Null when there is none. */
  activeModel: string | null
  source: 'project' | 'setting' | null
  /** Set, like `projectRelPath`, when the active project selects the model. */
  projectName?: string
  /** Relative to the workspace folder, with "/". */
  projectRelPath?: string
}

export interface ActiveModelRequests {
  'activemodel:get': () => ActiveModelAnchor
  /** Null clears the setting. An active project takes precedence over the setting. */
  'activemodel:set': (model: string | null) => ActiveModelAnchor
}
