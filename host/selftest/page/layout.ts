/*
 * Measures the workbench's regions in the page and returns plain numbers and flags. The snapshot
 * combines one measurement per region with the window size, the model list and the active panel
 * tab; the chat probe returns only the bottom dock's display value and the tab.
 */
import type { Probe } from '../probe-types'
import type { LayoutProbes, MeasuredElement, RegionId } from '../records/layout'
import { byId } from './page-access'
import { activePanelTab } from './workbench-access'

export const layoutSnapshotProbe: Probe<LayoutProbes['layoutSnapshotProbe']> = async () => {
  // The models are awaited first, so the measurements below are taken without a pause between them
  // and describe one and the same layout.
  const models = await window.tarnForge.aot.listModels()
  const regions: Record<RegionId, MeasuredElement | null> = {
    'aot-sidebar': measure('aot-sidebar'),
    editor: measure('editor'),
    statusbar: measure('statusbar'),
    'build-drawer': measure('build-drawer'),
    'activity-bar': measure('activity-bar'),
    workbench: measure('workbench'),
    'dock-left': measure('dock-left'),
    'editor-column': measure('editor-column'),
    'editor-tabs': measure('editor-tabs'),
    'dock-bottom': measure('dock-bottom'),
  }
  return {
    vw: innerWidth,
    vh: innerHeight,
    ...regions,
    activityWidth: byId('activity-bar')?.offsetWidth ?? null,
    activePanelTab: activePanelTab(),
    models,
  }
}

export const chatPanelProbe: Probe<LayoutProbes['chatPanelProbe']> = async () => ({
  panelDisplay: measure('dock-bottom')?.display ?? null,
  activePanelTab: activePanelTab(),
})

/** Returns null when the page has no element with this id. */
export function measure(id: string): MeasuredElement | null {
  const element = byId(id)
  if (!element) return null
  // Visibility is decided on the unrounded size: a height of 0.4 is reported as 0 but still counts
  // as visible.
  const { x, y, width, height, bottom, right } = element.getBoundingClientRect()
  return {
    x: Math.round(x),
    y: Math.round(y),
    w: Math.round(width),
    h: Math.round(height),
    bottom: Math.round(bottom),
    right: Math.round(right),
    visible: width > 0 && height > 0,
    display: getComputedStyle(element).display,
  }
}
