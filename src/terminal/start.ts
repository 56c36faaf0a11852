/*
 * Registers the terminal as a panel tab, whose module is imported only on demand, and a
 * window-wide shortcut that toggles it.
 */
import { matchesChord } from '@tarn-forge/common/chord'
import { pageKeys } from '../commands/shortcut-table'
import { listen } from '../dom/listen'
import { lazyView } from '../layout/view'
import type { Workbench } from '../workbench/workbench'

export function startTerminal({ layout }: Workbench): void {
  const view = lazyView(async () => (await import('./terminal-view')).createTerminalView())
  layout.registerPanelTab('terminal', 'TERMINAL', view)

  listen(
    window,
    'keydown',
    (event) => {
      if (!matchesChord(event, pageKeys.toggleTerminal)) return
      event.preventDefault()
      // Keeps the key from the focused element; the emulator would otherwise handle it too.
      event.stopPropagation()
      layout.togglePanelTab('terminal')
    },
    true,
  )
}
