/*
 * Runs one real application and checks from its page who can reach the host, how failed requests
 * and page errors are reported, and how the window title follows the workspace. The tests share
 * the page and the data folder, so state passes from one to the next: the last starts with the
 * workspace already cleared. Errors that no caller in the page handles are looked up in the log
 * file of that folder.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Frame } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { logFileNameFor } from '../log/log-file'
import { PAGE_SEND } from '../shell/desktop-shell'
import { startApplication } from '../testing/application'

const { page, dataFolder } = await startApplication()

test('only the workbench page itself reaches the host', async () => {
  const address = page.url()
  // The result tells only whether the frame has the bridge object. Whether the quit was ignored
  // shows in the later steps, which need the page running.
  const tryToQuit = (frame: Frame) =>
    frame.evaluate((sendName) => {
      const send = (globalThis as unknown as Record<string, ((text: string) => void) | undefined>)[sendName]
      send?.(JSON.stringify({ kind: 'send', channel: 'menu:relay', args: ['menu:quit'] }))
      return 'tarnForge' in globalThis
    }, PAGE_SEND)

  await page.evaluate(() => {
    const frame = document.createElement('iframe')
    // Without `allow-same-origin` the frame gets an opaque origin: it can run scripts but doesn't
    // share the page's origin.
    frame.sandbox.add('allow-scripts')
    document.body.append(frame)
  })
  await expect.poll(() => page.frames().length).toBe(2)
  expect(await tryToQuit(page.frames()[1]!)).toBe(false)

  // The send function is removed from the page's window, and the window can't navigate to another page.
  expect(await page.evaluate((sendName) => sendName in globalThis, PAGE_SEND)).toBe(false)
  await expect(page.goto('data:text/html,a stranger')).rejects.toThrow('ERR_ABORTED')
  expect([page.url(), await page.evaluate(() => window.tarnForge.aot.root())]).toEqual([
    address,
    expect.any(String),
  ])
})

test('a failed request carries its error code, and each unexpected page error is logged once', async () => {
  const code = await page.evaluate(async (path) => {
    const { aot, files, workspace } = window.tarnForge
    // One error object thrown on both clears has to give one log line, not two.
    const repeated = new Error('thrown twice')
    const unsubscribe = workspace.onChanged(() => {
      throw repeated
    })
    await workspace.clear()
    await workspace.clear()
    unsubscribe()
    // Nothing catches this rejection, so it has to reach the log as a page error.
    void aot.readFile('..')
    return files.read(path).catch((error) => error.code)
  }, `${dataFolder}/missing.xpp`)
  expect(code).toBe('ENOENT')

  const pageErrors = () =>
    readFileSync(join(dataFolder, 'Logs', logFileNameFor(new Date())), 'utf8')
      .split('\n')
      .filter((line) => line.includes('"channel":"page"'))
  await expect
    .poll(pageErrors)
    .toEqual([expect.stringContaining('thrown twice'), expect.stringContaining('invalid path')])
})

test('the window is named after the workspace folder, which Ctrl+K Ctrl+O chooses', async () => {
  const title = (text: string) => expect.poll(() => page.title()).toBe(text)
  await title('sample.xpp — Tarnforge')
  // The two spaces become one in the title, because `document.title` collapses whitespace.
  await page.evaluate((folder) => window.tarnForge.workspace.set(folder), `${dataFolder}/My  Fleet`)
  await title('My Fleet — Tarnforge')
  await page.click('.monaco-editor')
  await page.keyboard.type('x')
  await title('● My Fleet — Tarnforge')
  await page.evaluate(() => window.tarnForge.workspace.clear())
  await title('● sample.xpp — Tarnforge')

  // Control stays down for both keys, which makes the chord Ctrl+K Ctrl+O.
  await page.keyboard.down('Control')
  await page.keyboard.press('k')
  await page.keyboard.press('o')
  await page.keyboard.up('Control')
  // The shell's dialogs are siblings of <body>.
  await page.waitForSelector('html > div')
})
