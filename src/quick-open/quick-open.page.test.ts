/*
 * Drives Quick Open with key presses in a browser page, where the tests script the bridge's
 * answers and read its recorded calls. One page serves the whole run, so recent files, recent
 * commands and the last input carry over from test to test; `beforeEach` closes the box and
 * empties `calls` and `opened`, no more. The clock is fake: a search waits until a test advances
 * the time past the debounce, or until Enter starts it.
 */
import { beforeEach, expect, test } from 'vitest'
import type { MetadataSearchReply } from '../../host/aot/channels'
import type * as builtInCommands from '../commands/built-in-commands'
import type * as registryModule from '../commands/command-registry'
import type * as menusModule from '../commands/menus'
import type * as renameModule from '../files/rename'
import { advanceClock, installFakeClock, settle } from '../testing/fake-clock'
import { openPageWith } from '../testing/open-page-with'
import { searchHit } from '../testing/search-hit'
import type * as quickOpen from './quick-open'
import type * as recentFilesModule from './recent-files'

/**
 * These names exist in the page, not in this process. Callbacks given to `page.evaluate` run there
 * and look them up as globals, so only their types are imported here.
 */
declare const { createCommandRegistry }: typeof registryModule
declare const { registerBuiltinCommands }: typeof builtInCommands
declare const { createMenus }: typeof menusModule
declare const { toRename }: typeof renameModule
declare const { createRecentFiles }: typeof recentFilesModule
declare const { installQuickOpen }: typeof quickOpen
/**
 * Only `var` declarations become properties of the global object's type, which lets callbacks use
 * both `window.opened` and plain `opened`.
 */
declare global {
  var opened: unknown[][]
  var menus: menusModule.Menus
}

const page = await openPageWith(
  'commands/command-registry',
  'commands/built-in-commands',
  'commands/menus',
  'files/rename',
  'quick-open/recent-files',
  'quick-open/quick-open',
)
await installFakeClock(page)
await page.evaluate(() => {
  const commandRegistry = createCommandRegistry()
  window.menus = createMenus()
  // Starts disabled for the test of the dimmed command, which enables it halfway and leaves it so.
  menus.setEnabled('menu:run-cancel-build', false)
  const nothing = () => {}
  registerBuiltinCommands(commandRegistry, {
    editorGroups: { runAction: nothing },
    menus,
  })
  const recentFiles = createRecentFiles()
  recentFiles.recordRecentFile('file:///aot/gone.xml', 'gone.xml')
  recentFiles.recordRecentFile('file:///my%20aot/Old.xml', 'Old.xml')
  // The rename changes the entry in place. It was recorded last, so Foo.xml is listed above
  // gone.xml.
  recentFiles.followRename(toRename({ from: '/my aot/Old.xml', to: '/my aot/Foo.xml' }))
  window.opened = []
  installQuickOpen({
    commandRegistry,
    listEditorCommands: () => [],
    recentFiles,
    // `push` returns the new length, which is above 0, so this records the call and then reports
    // every URI containing "gone" as missing.
    openUri: async (uri) => opened.push([uri]) > 0 && !uri.includes('gone'),
    openAtLine: async (...place) => void opened.push(place),
  })
})

beforeEach(async () => {
  await page.keyboard.press('Escape')
  await page.evaluate(() => {
    calls.length = opened.length = 0
  })
})

async function press(...keys: ('Control' | 'Shift' | 'p')[]) {
  for (const key of keys) await page.keyboard.down(key)
  // Released in reverse order, so the modifiers are still down while the last key is pressed.
  for (const key of keys.toReversed()) await page.keyboard.up(key)
}
async function openPalette(query: string) {
  await press('Control', 'Shift', 'p')
  await page.keyboard.type(query)
}
async function openFiles(query: string) {
  await press('Control', 'p')
  // Ctrl+P restores the previous input and selects it. Without this key an empty query would leave
  // the old text standing, as typing nothing replaces nothing.
  await page.keyboard.press('Backspace')
  await page.keyboard.type(query)
}
const DEBOUNCE_MS = 200
/**
 * Gives each row as its children's texts joined by " | ", with "> " before the active row.
 * Children without text, such as icons, drop out.
 */
const rows = () =>
  page.$$eval('.quick-open-section, .quick-open-item', (rows) =>
    rows.map(
      (row) =>
        (row.matches('.active') ? '> ' : '') +
        [...row.childNodes].flatMap((part) => part.textContent || []).join(' | '),
    ),
  )
const isOpen = async () => (await page.$('.quick-open')) !== null

test('the palette finds a command by a few letters and runs it', async () => {
  await openPalette('save')
  // In `rankCommands` each of these titles scores 57 for "save": 9 for the word start, 3 × 6 for
  // the adjacent letters and 30 for the whole word. The tie leaves the order to the titles.
  expect(await rows()).toEqual([
    '> Auto Save | File',
    'Save | File | Ctrl+S',
    'Save All | File | Ctrl+K S',
    'Save As… | File | Ctrl+Shift+S',
  ])
  // Moving up from the first row wraps to the last, "Save As…".
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Enter')
  expect([await isOpen(), await page.evaluate(() => calls)]).toEqual([
    false,
    [['menuRelay', 'menu:file-save-as']],
  ])

  await openPalette('')
  // The command run above now leads the list because it is the most recent one.
  expect((await rows())[0]).toBe('> Save As… | File | Ctrl+Shift+S')
  expect(await rows()).toHaveLength(20)
})

test('a command that is also an editor action is listed once', async () => {
  await openPalette('build project')
  expect(await rows()).toEqual(['> Build Project | Run'])
})

test('a disabled command is dimmed and keeps the palette open', async () => {
  await openPalette('cancel build')
  await page.keyboard.press('Enter')
  expect([await isOpen(), (await page.$$('.disabled')).length]).toEqual([true, 1])
  await page.evaluate(() => menus.setEnabled('menu:run-cancel-build', true))
  // Rows keep the enabled state they were built with. The space fires an input event that rebuilds
  // them, and it doesn't alter the matches because queries are trimmed.
  await page.keyboard.type(' ')
  await page.keyboard.press('Enter')
  expect([await isOpen(), await page.evaluate(() => calls)]).toEqual([
    false,
    [['menuRelay', 'menu:run-cancel-build']],
  ])
})

test('the palette keeps the focus on Tab, and closes when another view takes it', async () => {
  await openPalette('save')
  await page.keyboard.press('Tab')
  expect(await page.$eval(':focus', ({ className }) => className)).toBe('quick-open-input')
  await page.evaluate(() => {
    const field = document.createElement('input')
    document.body.append(field)
    field.focus()
  })
  expect(await page.$('.quick-open')).toBeNull()
})

test('an empty query lists recent files', async () => {
  await openFiles('')
  expect(await rows()).toEqual(['recently opened', '> Foo.xml | /my aot', 'gone.xml | /aot'])
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  // The toast follows the failed open, and by then the missing file has been forgotten. The
  // heading and Foo.xml are the two rows left.
  await page.waitForSelector('.xpp-toast')
  expect(await page.evaluate(() => opened)).toEqual([['file:///aot/gone.xml']])
  await openFiles('')
  expect(await rows()).toHaveLength(2)
})

const hit = (name: string) => searchHit(name, { aotPath: `AOT/${name}`, line: 3 })

test('only the results of the latest query are shown', async () => {
  await page.evaluate(
    (old, newest) => {
      const slow = new Promise<MetadataSearchReply>((resolve) =>
        setTimeout(resolve, 500, { hits: [old], partial: false }),
      )
      answers['aot.searchQuery'] = (query) => (query === 'cust' ? slow : { hits: [newest], partial: true })
    },
    hit('CustOld'),
    hit('CustTable'),
  )
  await openFiles('cust')
  await advanceClock(page, DEBOUNCE_MS)
  await page.keyboard.type('t')
  // "cust" goes out at 200 ms and is answered at 700; "custt" goes out at 400. Advancing to 800
  // lets the old reply arrive after the new one, where it would replace the rows if it weren't
  // dropped.
  await advanceClock(page, 600)
  expect(await rows()).toEqual([
    'index still building — results may be partial',
    '> CustTable | enum · Fleet',
  ])
  expect(await page.evaluate(() => calls)).toEqual([
    ['aot.searchQuery', 'cust', 20],
    ['aot.searchQuery', 'custt', 20],
  ])
})

test('Enter during the debounce waits for the results, and typing meanwhile is not part of the query', async () => {
  await page.evaluate((found) => {
    const reply = { hits: [found], partial: false }
    answers['aot.searchQuery'] = () => new Promise((resolve) => setTimeout(resolve, 500, reply))
  }, hit('CustTable'))
  await openFiles('custtable')
  await page.keyboard.press('Enter')
  // Enter has already started the search and moved the focus away from the input, so these letters
  // don't reach the query.
  await page.keyboard.type('public')
  await advanceClock(page, 500)
  await settle(page)
  // Without a line, a document that is open already keeps its cursor position.
  expect([await isOpen(), await page.evaluate(() => opened)]).toEqual([false, [['CustTable.xml', null]]])
})

test('code that is no name is offered as a search of the code', async () => {
  await page.evaluate((found) => {
    answers['aot.searchQuery'] = (query) => ({
      hits: query.startsWith('code:') ? [found] : [],
      partial: false,
    })
  }, hit('CustTable'))
  await openFiles('select firstonly')
  await advanceClock(page, DEBOUNCE_MS)
  expect(await rows()).toEqual(['no results', '> Search the code: code:"select firstonly"'])
  // Accepting this row puts its query into the input and searches without the debounce, so the
  // clock needn't advance.
  await page.keyboard.press('Enter')
  await settle(page)
  expect(await rows()).toEqual(['> CustTable | enum · Fleet'])
  expect(await page.evaluate(() => calls.at(-1))).toEqual(['aot.searchQuery', 'code:"select firstonly"', 20])
})

// Both queries are shorter than the three characters a full search needs. The colon makes "m:" a
// field prefix, which is searched anyway, while "ab" looks up element names only.
test.each([
  ['ab', ['aot.elements', { search: 'ab', limit: 10 }]],
  ['m:', ['aot.searchQuery', 'm:', 20]],
])('"%s" calls %o', async (query, call) => {
  await openFiles(query)
  await advanceClock(page, DEBOUNCE_MS)
  expect(await page.evaluate(() => calls.at(-1))).toEqual(call)
})
