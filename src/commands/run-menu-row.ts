import { type MenuSpecRow, OPEN_AOT_FOLDER_ROW } from '@tarn-forge/common/menus'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { showToast } from '../toast/toast'

/** Actions of the rows that aren't simply relayed to the host, keyed by the row's role, channel or id. */
const specialActions: Record<string, (...args: readonly string[]) => unknown> = {
  quit: () => bridge.menuRelay('menu:quit'),
  reload: () => location.reload(),
  toggleDevTools: () => bridge.menuRelay('menu:toggle-devtools'),
  resetZoom: () => zoom('reset', 'Ctrl+0'),
  zoomIn: () => zoom('in', 'Ctrl+='),
  zoomOut: () => zoom('out', 'Ctrl+-'),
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

/** The host can't zoom the windows of an isolated web app: the browser refuses, but it has keys of its own. */
function zoom(direction: string, key: string) {
  if (location.protocol !== 'isolated-app:') bridge.menuRelay('menu:zoom', direction)
  else showToast(`This window is zoomed by keys only: press ${key}`)
}
