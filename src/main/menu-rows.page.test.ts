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
  const unanswered = new Promise(() => {})
  window.answers = new Proxy({}, { has: () => true, get: () => unanswered })
})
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

  async function isHandled({ id, channel, submenu, enabled, disabledReason }: MenuSpecRow) {
    if (submenu) return true
    const isNeverEnabled = !id && enabled === false && disabledReason !== undefined
    if (isNeverEnabled) return true
    if (!channel) return false
    if (hostRows.has(channel)) return true
    const push = pushByChannel.get(channel)
    return push ? subscribed.includes(push) : hasHandler(channel)
  }

  const unhandled: string[] = []
  for (const [row, menu] of listMenuRows())
    if (!(await isHandled(row))) unhandled.push(`${menu.label} > ${row.label}`)
  expect(unhandled).toEqual([])
})

test('a row runs from the palette and from the command list of the editor', async () => {
  const calls = await page.evaluate(async () => {
    window.calls = []
    workbench.commands.run('xpp.databaseSync')
    await workbench.editorGroups.activeEditor().getAction('xpp.dbSync')!.run()
    return window.calls
  })
  const relayed = ['menuRelay', 'menu:db-sync']
  expect(calls).toEqual([relayed, relayed])
})
