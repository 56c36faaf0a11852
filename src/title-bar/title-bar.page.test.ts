/*
 * Drives the menus and the title bar in a browser page through real clicks and keys, and checks
 * which requests reach the bridge. `answers` holds the replies of the bridge, `push` sends the
 * page a host event, and `calls` records requests. The page is opened once and shared, so enabled
 * rows, the workspace and the focus carry over from one test to the next. For that reason a test
 * that opens a menu also closes it.
 */
import { beforeEach, expect, test } from 'vitest'
import type * as menusModule from '../commands/menus'
import { openPageWith } from '../testing/open-page-with'
import type * as titleBar from './title-bar'

/**
 * Only the types are imported; the functions themselves are globals of the page, so they can be
 * called only inside `page.evaluate`.
 */
declare const { createMenus }: typeof menusModule
declare const { initTitleBar }: typeof titleBar
declare global {
  // `var` rather than `const`, because only `var` also types `window.menus`, which the setup
  // assigns.
  var menus: menusModule.Menus
}

const page = await openPageWith('commands/menus', 'title-bar/title-bar')
await page.evaluate(() => {
  // The answers must be in place before the title bar is created, since it starts following the
  // maximized state at once.
  answers['workspace.get'] = { root: null, name: null }
  answers['workspace.listRecent'] = []
  answers['files.autoSave'] = false
  answers['win.isMaximized'] = false
  window.menus = createMenus()
  initTitleBar(document.getElementById('titlebar')!, menus)
  // Gives the page a focused field, so that the tests can tell whether a menu takes the focus and
  // gives it back.
  const field = document.createElement('input')
  document.getElementById('editor')!.append(field)
  field.focus()
})

// Also drops the calls made while the page was set up. `void` keeps the new array from being sent
// back as a result.
beforeEach(() => page.evaluate(() => void (window.calls = [])))

const button = (menu: string) => `[data-menu="${menu}"] > .titlebar-menu-button`
/**
 * Lists every open menu, so a comparison with one name also fails if the previous menu stays open.
 */
const openMenus = () =>
  page.$$eval('.titlebar-menu-item.open', (items) => items.map((item) => item.getAttribute('data-menu')))
const calls = () => page.evaluate(() => window.calls)

/** Clicks a row without opening its menu, which works because closed menus stay in the DOM. */
const choose = (menu: string, label: string) =>
  page.$$eval(
    `[data-menu="${menu}"] .titlebar-menu-entry`,
    (rows, label) =>
      rows
        .map((row) => row as HTMLElement)
        .find((row) => row.querySelector('.titlebar-menu-entry-label')?.textContent === label)!
        .click(),
    label,
  )

test('hovering switches the open menu; a second click, Escape or a click outside closes it', async () => {
  await page.click(button('file'))
  expect(await openMenus()).toEqual(['file'])
  await page.hover(button('edit'))
  expect(await openMenus()).toEqual(['edit'])
  await page.click(button('edit'))
  expect(await openMenus()).toEqual([])
  await page.click(button('run'))
  // A menu opened by a click leaves the focus in the field; only the keys pressed afterwards move
  // it.
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('INPUT')
  await page.keyboard.press('Escape')
  expect(await openMenus()).toEqual([])
  await page.click(button('run'))
  await page.click('#workbench')
  expect(await openMenus()).toEqual([])
})

test('after a click opens a menu, Enter and the arrow keys act on the menu instead of the focused view', async () => {
  await page.focus('#editor input')
  await page.click(button('file'))
  await page.keyboard.press('Enter')
  expect(await page.evaluate(() => document.activeElement?.textContent)).toContain('New Text File')
  // The first Enter only moves the focus to a row. Had it run the row, a request would be recorded
  // here.
  expect(await calls()).toEqual([])
  await page.keyboard.press('Escape')
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('INPUT')
  await page.click(button('file'))
  await page.keyboard.press('ArrowRight')
  expect(await openMenus()).toEqual(['edit'])
  // Closes the Edit menu, which would otherwise still be open in the next test.
  await page.keyboard.press('Escape')
})

// Each case lists the keys, the menus they open and the text of the focused element. Alt or F10
// alone focuses the File button with nothing open, while Alt+V opens View and focuses its first
// row.
test.each([
  [['Alt'], [], 'File'],
  [['F10'], [], 'File'],
  [['Alt', 'v'], ['view'], 'Toggle Primary Side Bar'],
] as const)('%j enters the menu bar, and Escape returns to the field', async (keys, open, label) => {
  await page.focus('#editor input')
  for (const key of keys) await page.keyboard.down(key)
  // Releases in reverse order, so V goes down and up while Alt is still held, as in a real
  // shortcut.
  for (const key of keys.toReversed()) await page.keyboard.up(key)
  expect(await openMenus()).toEqual(open)
  expect(await page.evaluate(() => document.activeElement?.textContent)).toContain(label)
  await page.keyboard.press('Escape')
  expect(await openMenus()).toEqual([])
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('INPUT')
})

test.each([
  ['file', 'Save All', ['menuRelay', 'menu:save-all']],
  ['file', 'New Form (Wizard)…', ['menuRelay', 'menu:new-object', 'wizard:form']],
  ['file', 'Open Folder…', ['menuRelay', 'menu:workspace-open']],
  ['view', 'Zoom In', ['menuRelay', 'menu:zoom', 'in']],
  ['run', 'Logpoint…', ['menuRelay', 'menu:debug-logpoint']],
])('%s > %s calls %j', async (menu, label, call) => {
  await choose(menu, label)
  expect(await calls()).toEqual([call])
})

test('a disabled row does nothing, in every menu that has it', async () => {
  // Deploy is in two menus, but one call with its channel must disable both rows.
  await page.evaluate(() => menus.setEnabled('menu:deploy', false))
  for (const menu of ['file', 'run']) await choose(menu, 'Deploy (Build + Sync + Restart AOS)')
  // Step Over has not been enabled yet, so this click must be ignored as well.
  await choose('run', 'Step Over')
  expect(await calls()).toEqual([])
  await page.evaluate(() => menus.setEnabled('menu:debug-step-over', true))
  await choose('run', 'Step Over')
  expect(await calls()).toEqual([['menuRelay', 'menu:debug-step-over']])
})

test('a workspace change rebuilds the File menu and keeps the Auto Save mark', async () => {
  // The workspace has no root yet, so Close Folder is disabled.
  await choose('file', 'Close Folder')
  expect(await calls()).toEqual([])
  await page.evaluate(() => {
    push('files.onAutoSaveChanged', true)
    // The answers change before the push, so that a rebuild asking for them again gets the new
    // folder.
    answers['workspace.get'] = { root: '/src/fleet', name: 'fleet' }
    answers['workspace.listRecent'] = [{ path: '/src/fleet', kind: 'folder' }]
    push('workspace.onChanged', { root: '/src/fleet', name: 'fleet' })
  })
  // The rebuild is asynchronous. Without the wait, `choose` could find no row with this label and
  // throw.
  await page.waitForFunction(() => document.querySelector('#titlebar')!.textContent.includes('/src/fleet'))
  await choose('file', '/src/fleet')
  await choose('file', 'Close Folder')
  // Finding the row under its marked label shows that the mark, pushed before the rebuild,
  // survived it.
  await choose('file', '✓ Auto Save')
  // Two calls come before those of the three clicks and are left out.
  expect((await calls()).slice(2)).toEqual([
    ['menuRelay', 'menu:workspace-open-recent', '/src/fleet'],
    ['menuRelay', 'menu:workspace-close'],
    ['menuRelay', 'menu:file-toggle-auto-save'],
  ])
})

test('a double click toggles maximize on the bar, not on its buttons; the title follows the document', async () => {
  await page.click('.titlebar-command-center', { count: 2 })
  await page.click('.titlebar-title', { count: 2 })
  // One call for two double clicks: the one on the quick-open button is ignored, the one on the
  // title counts.
  expect(await calls()).toEqual([['win.toggleMaximize']])
  await page.evaluate(() => {
    document.title = '● Fleet.xml — Tarnforge'
    push('win.onMaximizedChange', true)
  })
  // The title is split before " — Tarnforge" into two elements, but their joined text must lose
  // nothing.
  expect(await page.$eval('.titlebar-title', (title) => title.textContent)).toBe('● Fleet.xml — Tarnforge')
  expect(await page.$('.titlebar-btn[title="Restore"]')).not.toBeNull()
})
