import { isRecord } from '@tarn-forge/common/is-record'
import { parseJson } from '@tarn-forge/common/parse-json'

/** Which docks of the workbench are shown and how large they are; kept across restarts. */
export interface LayoutState {
  version: 2
  /** In pixels: the widths of the side bars and the height of the panel. */
  sizes: Record<DockSize, number>
  sidebarHidden: boolean
  panelHidden: boolean
  activeTab: string | null
  rightHidden: boolean
}

export type DockSize = 'sidebar' | 'panel' | 'right'

const defaultSizes: Record<DockSize, number> = { sidebar: 280, panel: 220, right: 260 }

const bounds: Record<DockSize, { least: number; of: 'width' | 'height'; share: number }> = {
  sidebar: { least: 160, of: 'width', share: 0.6 },
  panel: { least: 100, of: 'height', share: 0.7 },
  right: { least: 200, of: 'width', share: 0.4 },
}

export function defaultLayout(): LayoutState {
  return {
    version: 2,
    sizes: { ...defaultSizes },
    sidebarHidden: false,
    panelHidden: true,
    activeTab: null,
    rightHidden: true,
  }
}

export function clampSize(
  dock: DockSize,
  size: number,
  workbench: { width: number; height: number },
): number {
  const { least, of, share } = bounds[dock]
  const most = Math.max(least, Math.round(workbench[of] * share))
  return Math.min(Math.max(size, least), most)
}

/** Reads the stored text; whatever isn't a layout of this version gives the defaults. */
export function parseLayout(text: string | null): LayoutState {
  const stored = parseJson(text)
  if (!isRecord(stored) || stored.version !== 2 || !isRecord(stored.sizes)) return defaultLayout()
  const sizes = stored.sizes
  const sizeOf = (dock: DockSize) => {
    const size = sizes[dock]
    return typeof size === 'number' && Number.isFinite(size) ? size : defaultSizes[dock]
  }
  return {
    version: 2,
    sizes: { sidebar: sizeOf('sidebar'), panel: sizeOf('panel'), right: sizeOf('right') },
    sidebarHidden: stored.sidebarHidden === true,
    panelHidden: stored.panelHidden === true,
    activeTab: typeof stored.activeTab === 'string' ? stored.activeTab : null,
    rightHidden: stored.rightHidden !== false,
  }
}
