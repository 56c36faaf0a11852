import type { Frame } from 'puppeteer-core'
import { expect, test, vi } from 'vitest'
import { PAGE_SEND } from '../shell/desktop-shell'
import { startApplication } from '../testing/application'

const { page, dataFolder } = await startApplication()

test('only the workbench page itself reaches the host', async () => {
  const address = page.url()
  const tryToQuit = (frame: Frame) =>
    frame.evaluate((line) => {
      const send = (globalThis as unknown as Record<string, ((text: string) => void) | undefined>)[line]
      send?.(JSON.stringify({ kind: 'send', channel: 'menu:relay', args: ['menu:quit'] }))
      return 'tarnForge' in globalThis
    }, PAGE_SEND)

  await page.evaluate(() => {
    const frame = document.createElement('iframe')
    frame.sandbox.add('allow-scripts')
    document.body.append(frame)
  })
  await vi.waitFor(() => expect(page.frames()).toHaveLength(2))
  expect(await tryToQuit(page.frames()[1]!)).toBe(false)

  // The line is taken off the page's own window, and no other page comes into it.
  expect(await page.evaluate((line) => line in globalThis, PAGE_SEND)).toBe(false)
  await expect(page.goto('data:text/html,a stranger')).rejects.toThrow('ERR_ABORTED')
  expect([page.url(), await page.evaluate(() => window.tarnForge.aot.root())]).toEqual([
    address,
    expect.any(String),
  ])
})

test('the window is named after the workspace folder, which two keys choose', async () => {
  const title = (text: string) => vi.waitFor(async () => expect(await page.title()).toBe(text))
  await title('sample.xpp — Tarnforge')
  await page.evaluate((folder) => window.tarnForge.workspace.set(folder), `${dataFolder}/My  Fleet`)
  await title('My Fleet — Tarnforge')
  await page.click('.monaco-editor')
  await page.keyboard.type('x')
  await title('● My Fleet — Tarnforge')
  await page.evaluate(() => window.tarnForge.workspace.clear())
  await title('● sample.xpp — Tarnforge')

  await page.keyboard.down('Control')
  await page.keyboard.press('k')
  await page.keyboard.press('o')
  await page.keyboard.up('Control')
  // The shell's dialogs stand beside the body.
  await page.waitForSelector('html > div')
})
