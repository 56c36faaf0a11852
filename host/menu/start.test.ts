/*
 * Drives the menu service through a test host, with a real workspace service and real auto-save
 * but spies for the build, window and AOT folder actions. Rows are chosen in two ways: `click`
 * goes through the application menu, and `send` relays a channel as a page would. The outcome is
 * read from the recorded pushes, the spies, the settings or the rows of the shell. Handlers aren't
 * awaited by whoever chooses the row, so results that come after a wait are polled.
 */
import { writeFileSync } from 'node:fs'
import { AUTO_SAVE_ROW, CANCEL_BUILD_ROW, RESTART_BUILD_ROW } from '@tarn-forge/common/menus'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { createAutoSave } from '../files/auto-save'
import type { DesktopShell } from '../shell/desktop-shell'
import { testHost } from '../testing/test-host'
import { startWorkspaceService } from '../workspace/start'
import { startMenuService } from './start'

/**
 * Shared by the tests and deleted from disk by the one that opens a recent folder that is gone. A
 * test that needs the folder on disk has to run before that one.
 */
const FOLDER = tempFolder()

/**
 * Both parameters override the defaults of the test host: stored settings, and single members of
 * the shell.
 */
function setUp(settings: Record<string, unknown> = {}, shell: Partial<DesktopShell> = {}) {
  const host = testHost(settings, shell)
  const actions = {
    chooseAotRoot: vi.fn(async () => {}),
    cancelBuild: vi.fn(),
    restartBuild: vi.fn(),
    openWindow: vi.fn(async () => {}),
  }
  // The workspace service has to exist first, because starting the menu service installs the menu
  // at once, and that reads the current workspace and the recent items.
  const workspace = startWorkspaceService(host)
  const menu = startMenuService(host, { ...actions, workspace, autoSave: createAutoSave(host) })
  return { ...host, ...actions, workspace, menu }
}

test('rows handled by the page are pushed to the window they were clicked in', () => {
  const { click, pushes } = setUp({ recentItems: [{ path: '/a.xpp', kind: 'file' }] })
  // Save has a push of its own, while Find has none and goes out as "menu:command" with its
  // channel. New Table Extension shows that the arguments stored in a row travel with it, and the
  // recent file is found by its path as label.
  for (const label of ['Save', 'Find', 'Preferences: Settings', 'New Table Extension', '/a.xpp']) click(label)
  expect(pushes).toEqual([
    ['menu:save'],
    ['menu:command', 'menu:edit-find'],
    ['menu:command', 'menu:file-preferences'],
    ['menu:new-object', 'tableExtension'],
    ['menu:workspace-open-file', '/a.xpp'],
  ])
  expect(() => click('Replace in Files')).toThrow("can't be clicked")
})

test('says why the workspace is still the same when the settings are damaged', async () => {
  const showMessage = vi.fn(async () => 0)
  const { click, settings, workspace } = setUp({ workspaceRoot: FOLDER }, { showMessage })
  // A lone brace isn't valid JSON, so closing the folder can't be stored. The service then returns
  // a refusal, which the menu shows as a message.
  writeFileSync(settings.path, '{')
  click('Close Folder')
  const detail = expect.stringContaining("settings.json can't be read")
  await expect
    .poll(() => showMessage.mock.lastCall)
    .toEqual([expect.objectContaining({ detail }), expect.anything()])
  // The refused change must not take effect in memory either.
  expect(workspace.getCurrentWorkspace().root).toBe(FOLDER)
})

test('rows handled by the host run their action', async () => {
  const showMessage = vi.fn(async () => 0)
  const chooseFolder = vi.fn(async () => FOLDER)
  const host = setUp({}, { showMessage, chooseFolder })
  const { click, window, workspace, settings } = host
  // These three are checked without polling, so the actions have to start before `click` returns.
  click('New Window')
  click('Open AOT Folder…')
  click('About Tarnforge')
  expect(host.openWindow).toHaveBeenCalled()
  expect(host.chooseAotRoot).toHaveBeenCalledWith(window)
  const detail = expect.stringContaining('Version 1.2.3\n')
  expect(showMessage).toHaveBeenCalledWith(
    expect.objectContaining({ title: 'About Tarnforge', detail }),
    window,
  )

  // The stored setting and the check mark have to agree after the toggle.
  click('Auto Save')
  expect(settings.load()).toMatchObject({ autoSave: true })
  expect(host.shell.menuRow(AUTO_SAVE_ROW)?.checked).toBe(true)

  // The stubbed folder dialog answers with FOLDER.
  click('Open Folder…')
  await expect.poll(() => workspace.getCurrentWorkspace().root).toBe(FOLDER)
  click('Close Folder')
  // Closing a folder leaves it among the recent items, so the rebuilt menu has a row labelled with
  // its path.
  click(FOLDER)
  await expect.poll(() => workspace.getCurrentWorkspace().root).toBe(FOLDER)
  click('Close Folder')
  // With the folder gone from disk, the same row must not open it. The recent items are checked
  // before the message appears, so once the message is seen the list is already empty.
  removePathSync(FOLDER)
  click(FOLDER)
  await expect
    .poll(() => showMessage.mock.lastCall)
    .toEqual([expect.objectContaining({ message: `The folder ${FOLDER} is gone` }), window])
  expect([workspace.getCurrentWorkspace().root, workspace.listRecentItems()]).toEqual([null, []])
  // Gives the list an entry again, so that clearing it has something to remove.
  workspace.addRecentItem('/a', 'file')
  click('Clear Recently Opened')
  expect(workspace.listRecentItems()).toEqual([])
})

// Restart needs a build that isn't running plus a module or a last result. The second state has a
// module but is still building, so restart stays off; the third has a last result, which is enough
// without a module.
test.each([
  [{ building: false, module: null, lastResult: null }, false, false],
  [{ building: true, module: 'Fleet', lastResult: null }, true, false],
  [{ building: false, module: null, lastResult: { module: 'Fleet' } }, false, true],
])('build state %j: cancel %s, restart %s', (state, cancel, restart) => {
  const { menu, shell } = setUp()
  menu.updateRunMenuState(state)
  expect([CANCEL_BUILD_ROW, RESTART_BUILD_ROW].map((id) => shell.menuRow(id)?.enabled)).toEqual([
    cancel,
    restart,
  ])
})

test('the enabled state of build and debug rows survives a rebuild of the menu', () => {
  const { click, menu, workspace, shell, cancelBuild } = setUp()
  // Looks the rows up again on each call, since a rebuild replaces them.
  const states = () =>
    [CANCEL_BUILD_ROW, RESTART_BUILD_ROW, 'debug-step-over'].map((id) => shell.menuRow(id)?.enabled)
  expect(states()).toEqual([false, false, false])
  menu.updateRunMenuState({ building: true, module: 'Fleet', lastResult: null })
  menu.updateDebugMenuState({ phase: 'paused' })
  expect(states()).toEqual([true, false, true])
  // Changing the workspace reinstalls the menu. The new rows must take the remembered states
  // rather than the initial ones, which were all false.
  workspace.setWorkspaceFolder(FOLDER)
  expect(states()).toEqual([true, false, true])
  click('Cancel Build')
  expect(cancelBuild).toHaveBeenCalled()
})

// The shell lists no windows here, so the zoom can't have found its window that way; it has to use
// the sender.
test('a relayed row acts on the window that sent it', () => {
  const quit = vi.fn(async () => {})
  const { send, window, pushes, cancelBuild } = setUp({}, { quit, windows: () => [] })
  window.zoomLevel = 2
  // One step out lowers the level from 2 to 1.5, and the unknown direction leaves it there.
  send('menu:relay', 'menu:zoom', 'out')
  send('menu:relay', 'menu:zoom', 'sideways')
  expect(window.zoomLevel).toBe(1.5)
  send('menu:relay', 'menu:zoom', 'reset')
  expect(window.zoomLevel).toBe(0)

  send('menu:relay', 'menu:run-cancel-build')
  send('menu:relay', 'menu:quit')
  expect([cancelBuild, quit].map(({ mock }) => mock.calls.length)).toEqual([1, 1])

  // Four relays give two pushes: an unknown channel and a value that isn't a string are dropped
  // silently.
  send('menu:relay', 'menu:workspace-open-file', '/a.xpp')
  send('menu:relay', 'menu:debug-logpoint', 3)
  send('menu:relay', 'menu:no-such-row')
  send('menu:relay', { not: 'a channel' })
  expect(pushes).toEqual([
    ['menu:workspace-open-file', '/a.xpp'],
    ['menu:command', 'menu:debug-logpoint', 3],
  ])
})
