/*
 * Assembles the host's services around one fake page, so that tests can drive them without a real
 * window. The settings and the log share one temporary folder, and the page and the operations
 * share one open context. The menu that a service sets is kept here, where `menuRow` finds rows by
 * id and `click` by label.
 */
import { createEmitter } from '@tarn-forge/common/emitter'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { createRootSwitch } from '../aot/root-switch'
import { createCompiledOutputLock } from '../build/use-compiled-output'
import { createFileChangeLock } from '../disk/change-files'
import { createOpenContext } from '../environment/open-context'
import { createLogFile } from '../log/log-file'
import { createLroRegistry } from '../operations/lro-registry'
import { createSettingsFile } from '../settings/settings-file'
import type { DesktopShell, MenuRow, MenuRowState } from '../shell/desktop-shell'
import { createStatusStore } from '../status/status-store'
import { runInThisThread } from '../text-tasks/text-tasks'
import { testPage } from './test-page'

/**
 * A `HostContext` for tests, with one fake page and real settings in a temporary folder. The fake shell only
 * records the menu; pass any other shell functions that the test needs.
 */
export function testHost(settings: Record<string, unknown> = {}, shell: Partial<DesktopShell> = {}) {
  const dataFolder = tempFolder({ 'settings.json': JSON.stringify(settings) })
  const secrets = { lastsForRunOnly: true, values: () => ({}), set() {}, remove() {} }
  const settingsFile = createSettingsFile(dataFolder, secrets)
  const openContext = createOpenContext(settingsFile.load())
  const page = testPage(undefined, openContext)
  const log = createLogFile(dataFolder)
  const willQuit = createEmitter<[]>()
  let menus: MenuRow[] = []
  // What the caller passes in `shell` is spread last and replaces these defaults. With a `setMenu`
  // of its own, `menus` stays empty, so `menuRow` and `click` find nothing.
  const fakeShell: Partial<DesktopShell> = {
    version: '1.2.3',
    dataFolder,
    localDataFolder: shell.dataFolder ?? dataFolder,
    secrets,
    focusedWindow: () => null,
    windows: () => [page.window],
    finishBeforeQuit: (_name, work) => work,
    onQuitDelayed: () => () => {},
    setQuitGuard() {},
    onWillQuit: willQuit.on,
    onWindowOpened: () => () => {},
    // Each call replaces the whole menu, so lookups see only the latest rows.
    setMenu: (rows) => {
      menus = rows
    },
    menuRow: (id) => find(menus, (row) => row.id === id) as MenuRowState | undefined,
    ...shell,
  }
  return {
    ...page,
    shell: fakeShell as DesktopShell,
    settings: settingsFile,
    openContext,
    status: createStatusStore(log, () => {}),
    operations: createLroRegistry(openContext),
    rootSwitch: createRootSwitch(),
    changeFiles: createFileChangeLock(),
    useCompiledOutput: createCompiledOutputLock(),
    log,
    runTextTask: runInThisThread,
    selfTest: false,
    /** Runs the shutdown steps that the services registered. */
    emitWillQuit: willQuit.emit,
    /** Clicks a row of the application menu by its label. */
    click(label: string) {
      const row = find(menus, (row) => row.label === label)
      // Only an explicit false disables a row; one without `enabled` can be clicked. An unknown
      // label throws, as does a row without a handler.
      if (!row?.click || row.enabled === false) throw new Error(`"${label}" can't be clicked`)
      row.click(page.window)
    },
  }
}

type Row = MenuRow & { separator?: undefined }

/**
 * Searches depth first in menu order, and the first match wins. A matching row is returned without
 * a look into its submenu.
 */
function find(rows: MenuRow[], isWanted: (row: Row) => boolean): Row | undefined {
  for (const row of rows) {
    if (row.separator) continue
    const found = isWanted(row) ? row : find(row.submenu ?? [], isWanted)
    if (found) return found
  }
  return undefined
}
