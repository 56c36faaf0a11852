/** An element's bounding rectangle in whole pixels, and its computed `display`. */
export interface MeasuredElement {
  x: number
  y: number
  w: number
  h: number
  bottom: number
  right: number
  visible: boolean
  display: string
}

export type RegionId =
  | 'aot-sidebar'
  | 'editor'
  | 'statusbar'
  | 'build-drawer'
  | 'activity-bar'
  | 'workbench'
  | 'dock-left'
  | 'editor-column'
  | 'editor-tabs'
  | 'dock-bottom'

/** A region is null when the page has no element with its id. */
export interface LayoutSnapshot extends Record<RegionId, MeasuredElement | null> {
  vw: number
  vh: number
  activityWidth: number | null
  activePanelTab: string | null
  /** The model folders on disk. */
  models: unknown[]
}

export interface PanelRecord {
  panelDisplay: string | null
  activePanelTab: string | null
}

export interface LayoutProbes {
  layoutSnapshotProbe(): LayoutSnapshot
  chatPanelProbe(): PanelRecord
}
