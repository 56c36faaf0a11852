import { type MenuSpecRow, OPEN_AOT_FOLDER_ROW } from '@tarn-forge/common/menus'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'

/** Rows that don't simply go to the host under their own channel, by role, channel or id. */
const ownActions: Record<string, (...args: readonly string[]) => unknown> = {
  quit: () => bridge.menuRelay('menu:quit'),
  reload: () => location.reload(),
  toggleDevTools: () => bridge.menuRelay('menu:toggle-devtools'),
  resetZoom: () => bridge.menuRelay('menu:zoom', 'reset'),
  zoomIn: () => bridge.menuRelay('menu:zoom', 'in'),
  zoomOut: () => bridge.menuRelay('menu:zoom', 'out'),
  [OPEN_AOT_FOLDER_ROW]: () => bridge.aot.chooseRoot(),
  'menu:workspace-open': () => bridge.workspace.choose(),
  'menu:workspace-open-recent': (path) => bridge.workspace.set(path),
  'menu:workspace-close': () => bridge.workspace.clear(),
  'menu:workspace-clear-recent': () => bridge.workspace.clearRecent(),
}

/** Does what a click on the same row of the native menu does. */
export function runMenuRow({ role, channel, id, args = [] }: MenuSpecRow): void {
  const action = ownActions[role ?? channel ?? id ?? '']
  // The host shows the outcome of a request itself, or pushes it to every window.
  if (action) Promise.resolve(action(...args)).catch(reportUnexpected)
  else if (channel) bridge.menuRelay(channel, ...args)
}
