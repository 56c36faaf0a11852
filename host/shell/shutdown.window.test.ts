/*
 * Runs the built application as a separate process and ends it in various ways: by killing its
 * browser, by signals, through the npm process that started it, and by crashing its page. The
 * tests check the exit code, that no browser process stays behind, and what was logged. For
 * unsaved text, `typeUnsavedText` edits two documents before the end, and `readTabs` reads the
 * editors of the next start, which must be given the same data folder.
 */
import { spawn, spawnSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expectProcessGone } from '@tarn-forge/testing/process-gone'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import type { Page } from 'puppeteer-core'
import { expect, test, vi } from 'vitest'
import { appFolder, builtFile } from '../app-folder'
import { connectToBrowser, REMOTE_DEBUGGING_ENV, startApplication } from '../testing/application'

const isWindows = process.platform === 'win32'
/**
 * Blocks until the second process ends. After 20 seconds it is killed and its status is null, so a
 * start that wrongly keeps running fails the check for 1.
 */
const startAgain = (dataFolder: string, program = builtFile('main.mjs')) =>
  spawnSync(process.execPath, [program], {
    env: { ...process.env, XPP_DATA_FOLDER: dataFolder },
    encoding: 'utf8',
    timeout: 20_000,
  })

test('a second start reports the running instance; the host exits when its browser is killed', async () => {
  const { dataFolder, browserPid, exited, output } = await startApplication()
  const second = startAgain(dataFolder)
  expect([second.status, second.stderr]).toEqual([
    1,
    'Tarnforge is running already; its window comes to the front.\n',
  ])
  // Its pages load more of the build later.
  const build = startAgain(dataFolder, join(appFolder, 'scripts/build.mjs'))
  // The build script must refuse as well while an instance uses this data folder.
  expect([build.status, build.stderr]).toEqual([1, expect.stringContaining('Please close it')])

  process.kill(browserPid, 'SIGKILL')
  expect(await exited).toBe(1)
  // Windows has no signals, so a process killed this way just ends with code 1 there.
  const how = isWindows ? 'exit code 1' : 'SIGKILL'
  expect(output()).toContain(`the browser that draws its windows is gone (${how})`)
})

// On Windows, any signal from another process terminates the host immediately.
test.each([
  ['SIGTERM', isWindows ? null : 0],
  ['SIGKILL', null],
] as const)('%s stops both the host and the browser', async (signal, code) => {
  const { browserPid, exited, host } = await startApplication()
  host.kill(signal)
  // The code is null when a signal ended the process, and 0 when the host caught SIGTERM and shut
  // down by itself.
  expect(await exited).toBe(code)
  await expectProcessGone(browserPid)
})

/** Opens a file and an untitled document, and types in both. */
async function typeUnsavedText(aotRoot: string, dataFolder?: string) {
  const application = await startApplication({ aotRoot, dataFolder })
  const { page } = application
  // The arguments are copied into the page, so the inner `row` is the page's copy and not the
  // outer variable.
  const relay = (...row: [string, string?]) => page.evaluate((row) => window.tarnForge.menuRelay(...row), row)
  await relay('menu:workspace-open-file', join(aotRoot, 'Foo.xml'))
  await page.waitForSelector('.editor-tab ::-p-text(Foo.xml)')
  await page.keyboard.type('new')
  await relay('menu:file-new-text')
  // Without this wait the next text could still go into Foo.xml.
  await page.waitForSelector('.editor-tab ::-p-text(Untitled-1)')
  await page.keyboard.type('note')
  return application
}

/** The text of each editor tab, by its label. */
async function readTabs(page: Page) {
  const texts: Record<string, string> = {}
  // Each tab is clicked first because the text is read from the editor on show. Two tabs with the
  // same label would overwrite each other in the result.
  for (const tab of await page.$$('.editor-tab')) {
    await tab.click()
    texts[await tab.$eval('.editor-tab-label', ({ textContent }) => textContent)] = await page.$eval(
      '.view-lines',
      ({ textContent }) => textContent,
    )
  }
  return texts
}

/**
 * "new" was typed at the start of Foo.xml, before its `<a/>`.
 */
const UNSAVED = { 'Foo.xml': 'new<a/>', 'Untitled-1': 'note' }

test.skipIf(isWindows)('SIGTERM keeps unsaved text for the next start, without a question', async () => {
  const aotRoot = tempFolder({ 'Foo.xml': '<a/>' })
  const { host, exited, dataFolder } = await typeUnsavedText(aotRoot)
  host.kill('SIGTERM')
  expect(await exited).toBe(0)

  const next = await startApplication({ aotRoot, dataFolder })
  await next.page.waitForSelector('.editor-tab ::-p-text(Untitled-1)')
  expect(await readTabs(next.page)).toEqual(UNSAVED)
  // The text was kept apart from the file, which must not be saved without the user's consent.
  expect(readFileSync(join(aotRoot, 'Foo.xml'), 'utf8')).toBe('<a/>')
})

test('a crashed page is reloaded with its unsaved text, and says so', async () => {
  const { page, dataFolder, output } = await typeUnsavedText(tempFolder({ 'Foo.xml': '<a/>' }))
  // Waits until both documents have their recovery entry; text not yet written would be lost in
  // the crash. While the folder doesn't exist, `readdirSync` throws, which also leads to another
  // try.
  await vi.waitFor(() => expect(readdirSync(join(dataFolder, 'Recovery'))).toHaveLength(2))
  const session = await page.createCDPSession()
  // Listens before the crash is triggered, so the event can't be missed.
  const reloaded = new Promise((resolve) => session.once('Inspector.targetReloadedAfterCrash', resolve))
  await session.send('Inspector.enable')
  session.send('Page.crash').catch(() => {
    // The command gets no response.
  })
  await reloaded
  // `pierce` includes shadow roots and frames, so the text is found wherever in the page it is
  // shown.
  const pageContent = async () =>
    JSON.stringify(await session.send('DOM.getDocument', { depth: -1, pierce: true }))
  await expect.poll(pageContent, { timeout: 30_000 }).toContain('This window crashed and has been reloaded.')
  await expect.poll(pageContent).toContain('Untitled-1')
  expect(output()).toContain('has ended (crashed')
})

test.skipIf(isWindows)('the application exits with the npm process that started it', async () => {
  const dataFolder = tempFolder()
  const npm = spawn('npm', ['start'], {
    env: { ...process.env, ...REMOTE_DEBUGGING_ENV, XPP_DATA_FOLDER: dataFolder },
    stdio: 'ignore',
  })
  const { browserPid } = await vi.waitFor(() => connectToBrowser(dataFolder), 30_000)
  // Only npm gets the signal; that the browser ends too shows that the application noticed.
  npm.kill('SIGTERM')
  await expectProcessGone(browserPid)
})
