import { parseJson } from '@tarn-forge/common/parse-json'
import { isRecord } from '@tarn-forge/common/type-guards'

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

/** The maximum is a fraction of the workbench's width or height. */
const bounds: Record<DockSize, { min: number; dimension: 'width' | 'height'; maxFraction: number }> = {
  sidebar: { min: 160, dimension: 'width', maxFraction: 0.6 },
  panel: { min: 100, dimension: 'height', maxFraction: 0.7 },
  right: { min: 200, dimension: 'width', maxFraction: 0.4 },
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
  const { min, dimension, maxFraction } = bounds[dock]
  const max = Math.max(min, Math.round(workbench[dimension] * maxFraction))
  return Math.min(Math.max(size, min), max)
}

/** Parses the stored JSON. Returns the defaults for anything that isn't a layout of this version. */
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
