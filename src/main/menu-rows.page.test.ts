/*
 * Checks in a page, with the host's answers held back, that the rows of the menu lead somewhere.
 * The module of the workbench is loaded once, and the three tests share that page and its state.
 * The first test looks for a handler of each row in the page or in the host's table, the second
 * compares two ways to run one row, and the third drives the palette by keyboard.
 */
import { listMenuRows, type MenuSpecRow } from '@tarn-forge/common/menus'
import { expect, test } from 'vitest'
import { type BridgeMember, bridgeTable } from '../../host/bridge/table'
import { hostRows } from '../../host/menu/run-menu-row'
import { openPageWith } from '../testing/open-page-with'

/** The bridge's pushes, such as "build.onMenuBuild", by channel. */
const pushByChannel = new Map(
  Object.entries<Record<string, BridgeMember>>(bridgeTable).flatMap(([namespace, members]) =>
    Object.entries(members)
      .filter(([, { kind }]) => kind === 'push')
      .map(([name, { channel }]) => [channel, `${namespace}.${name}`] as const),
  ),
)

const page = await openPageWith()
await page.evaluate(() => {
  // Never settles, because nothing keeps the means to resolve it. Code that waits for such an
  // answer stays where it is. The proxy has to stand before the import below, which starts the
  // features.
  const unanswered = new Promise(() => {})
  window.answers = new Proxy({}, { has: () => true, get: () => unanswered })
})
// Passed as a string, the import is resolved by the page itself. Its exports land on window, so
// later callbacks can use `workbench` as a global.
await page.evaluate("import('/main/workbench-main.ts').then((main) => Object.assign(window, main))")

test('every menu row has a handler', async () => {
  const subscribed = await page.evaluate(() => [...window.subscribed])
  const hasHandler = (channel: string) =>
    page.evaluate((channel) => {
      try {
        workbench.menus.handle(channel, () => {})
        return false
      } catch {
        return true // A row can have only one handler.
      }
    }, channel)

  // The first case that fits decides. A channel that the bridge pushes, such as that of
  // "build.onMenuBuild", needs a subscriber in the page; one that is neither pushed nor run by the
  // host needs a handler in the menus.
  async function isHandled({ id, channel, submenu, enabled, disabledReason }: MenuSpecRow) {
    if (submenu) return true
    // All three conditions count: a disabled row that has an id, or gives no reason, still needs a
    // handler.
    const isNeverEnabled = !id && enabled === false && disabledReason !== undefined
    if (isNeverEnabled) return true
    if (!channel) return false
    if (hostRows.has(channel)) return true
    const push = pushByChannel.get(channel)
    return push ? subscribed.includes(push) : hasHandler(channel)
  }

  // Collected first, so that a failure names all rows without a handler at once.
  const unhandled: string[] = []
  for (const [row, menu] of listMenuRows())
    if (!(await isHandled(row))) unhandled.push(`${menu.label} > ${row.label}`)
  expect(unhandled).toEqual([])
})

test('a row runs from the palette and as an action of the editor', async () => {
  const calls = await page.evaluate(async () => {
    // Starts empty, so that calls from the start of the page don't count.
    window.calls = []
    workbench.commands.run('xpp.databaseSync')
    await workbench.editorGroups.activeEditor().getAction('xpp.dbSync')!.run()
    return window.calls
  })
  const relayed = ['menuRelay', 'menu:db-sync']
  expect(calls).toEqual([relayed, relayed])
})

test('F1 in an editor lists the commands of the application and of the editor, each once', async () => {
  await page.evaluate(() => {
    workbench.editorGroups.openInActiveGroup('file:///a.xpp', 'a.xpp', 'one', 'xpp')
  })
  // The palette stays open between searches, so F1 has to begin a new query there as well.
  const find = async (query: string) => {
    await page.keyboard.press('F1')
    await page.keyboard.type(query)
    return page.$$eval('.quick-open-label', (labels) => labels.map(({ textContent }) => textContent))
  }
  // Two rows are taken but one is expected, so a duplicate fails the test.
  expect((await find('toggle line comment')).slice(0, 2)).toEqual(['Toggle Line Comment'])
  expect(await find('new f&o')).toEqual(['New F&O Project…'])
  expect((await find('copy line down'))[0]).toBe('Copy Line Down')
  // The modifiers differ between Linux and Windows.
  expect(await page.$eval('.quick-open-keybinding', ({ textContent }) => textContent)).toMatch(
    /Alt\+DownArrow$/,
  )
  // Runs the row found last, which doubles the only line, "one".
  await page.keyboard.press('Enter')
  expect(await page.evaluate(() => workbench.editorGroups.activeEditor().getValue())).toBe('one\none')
})
