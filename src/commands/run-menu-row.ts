import { type MenuSpecRow, OPEN_AOT_FOLDER_ROW } from '@tarn-forge/common/menus'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'

/** Actions of the rows that aren't simply relayed to the host, keyed by the row's role, channel or id. */
const specialActions: Record<string, (...args: readonly string[]) => unknown> = {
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

/** Runs a row chosen in the page, with the same effect as in the native menu. */
export function runMenuRow({ role, channel, id, args = [] }: MenuSpecRow): void {
  const action = specialActions[role ?? channel ?? id ?? '']
  // The result can be ignored: the host displays it or pushes it to every window.
  if (action) Promise.resolve(action(...args)).catch(reportUnexpected)
  else if (channel) bridge.menuRelay(channel, ...args)
}
