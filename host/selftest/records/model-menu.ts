export interface ModelMenuProbes {
  /** Reads the title bar's Model menu and starts counting the given window events. */
  modelMenuTitleBar(events: string[]): ModelTitleBarRecord
  modelMenuClick(label: string): ModelClickRecord
  modelMenuCounts(): { counts: EventCounts | null }
}

export interface ModelTitleBarRecord {
  titlebarMenu: boolean
  labels: string[]
}

export interface ModelClickRecord {
  clicked: boolean
}

/** How often each window event has fired, by its name. */
export type EventCounts = Record<string, number>
