/*
 * Starts the application with prepared data folders and environments, drives its pages through
 * puppeteer and checks what is left behind: files, log lines, processes and the exit code. Tests
 * about restarting or ending wait for the exited promise before they look at the result.
 */
import { readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { dismissSplash, startApplication, startHost } from './testing/application'

test('a damaged settings file is moved aside, that is logged, and the workbench opens', async () => {
  // A lone bracket is invalid JSON, so reading the settings must fail.
  const { dataFolder } = await startApplication({ dataFiles: { 'settings.json': '[' } })

  // Only the prefix of the backup's name is known here. If there is no backup, join throws on
  // undefined and the test fails.
  const backup = readdirSync(dataFolder).find((name) => name.startsWith('settings.json.corrupt-'))
  expect(readFileSync(join(dataFolder, backup!), 'utf8')).toBe('[')
  const [log] = readdirSync(join(dataFolder, 'Logs'))
  expect(readFileSync(join(dataFolder, 'Logs', log!), 'utf8')).toMatch(
    /"channel":"aot","msg":"\[settings\] corrupt-file/,
  )
})

test('the application goes on when its terminal is gone', async () => {
  const { page, host, dataFolder } = await startApplication()
  // Closes the reading ends of the host's output pipes, so that its later writes can fail with
  // EPIPE.
  host.stdout!.destroy()
  host.stderr!.destroy()
  // Indexing another root prints lines.
  await page.evaluate(async (metadataRoot) => {
    await window.tarnForge.env.upsert({ kind: 'local-onebox', name: 'other', metadataRoot })
    await window.tarnForge.env.setActive('other')
  }, tempFolder())
  const [log] = readdirSync(join(dataFolder, 'Logs'))
  expect(readFileSync(join(dataFolder, 'Logs', log!), 'utf8')).not.toContain('EPIPE')
})

test('the application exits with its last window and leaves no process behind', async () => {
  const { page, pages, browserPid, exited } = await startApplication()
  await page.evaluate(() => window.tarnForge.menuRelay('menu:file-new-window'))
  await expect.poll(pages, { timeout: 30_000 }).toHaveLength(2)

  // Asks for the pages again, so that the window opened above is included.
  for (const open of await pages()) await open.evaluate(() => window.tarnForge.win.close())

  expect(await exited).toBe(0)
  // Signal 0 delivers nothing and only checks that the process exists; ESRCH means that there is
  // none.
  expect(() => process.kill(browserPid, 0)).toThrow('ESRCH')
})

test('panel sizes and theme are restored after a restart', async () => {
  const appearance = (page: Page) =>
    page.evaluate(() => [
      document.documentElement.dataset.theme,
      document.getElementById('dock-left')!.offsetWidth,
    ])
  const { page, dataFolder, exited } = await startApplication({
    dataFiles: { 'settings.json': '{"colorTheme":"light","themeChosen":true}' },
  })
  const { x, y } = (await (await page.$('#sash-left'))!.boundingBox())!
  // Grabs the sash 1px inside its edge and moves it 60px to the right.
  await page.mouse.move(x + 1, y + 100)
  await page.mouse.down()
  await page.mouse.move(x + 61, y + 100)
  await page.mouse.up()
  const before = await appearance(page)
  await page.evaluate(() => window.tarnForge.win.close())
  // The next start uses the same data folder, so the first process has to end before it.
  await exited

  const next = await startApplication({ dataFolder })
  await expect.poll(() => appearance(next.page)).toEqual(before)
  // Fixed values are needed as well: if the drag had no effect, the default width would equal
  // itself after the restart and the comparison above would still pass.
  expect(before).toEqual(['light', 340])
})

// On Windows the lock file disappears with its process.
test.skipIf(process.platform === 'win32')(
  'neither a browser profile lock of an old host name nor a missing temporary folder blocks the start',
  async () => {
    const dataFolder = tempFolder({ 'browser/Local State': '{}' })
    // Chromium's lock is a symbolic link whose target names host and process, here old-name and
    // 1234. The target needn't exist.
    symlinkSync('old-name-1234', join(dataFolder, 'browser', 'SingletonLock'))
    // The folder removed is never created, so TMPDIR names a missing path.
    await startApplication({ dataFolder, env: { TMPDIR: join(tempFolder(), 'removed') } })
  },
)

test('the splash shows a page load failure until the user dismisses it', async () => {
  // Nothing is expected to listen on port 1, so the page load is refused.
  const { browser, exited } = await startHost({ env: { XPP_DEV_SERVER: 'http://localhost:1/' } })
  expect(await dismissSplash(browser)).toMatch(
    /^Startup failed — http:\/\/localhost:1\/ can't be loaded .*\. Click or press Enter to quit\.$/,
  )
  // Even after a failed start, dismissing the splash ends the host with code 0.
  expect(await exited).toBe(0)
})
