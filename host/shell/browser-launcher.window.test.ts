/*
 * Runs the launcher against a real browser and against shell scripts that behave like unusable
 * ones. The first test starts the whole application, the others call the launcher directly and
 * read its fallbacks from the mocked `reportUnexpected`. That mock is shared, so a test that
 * counts its calls clears it first. What a launcher learns about failures reaches the next one
 * only through the profile folder.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test, vi } from 'vitest'
import { REMOTE_DEBUGGING_ENV, startApplication } from '../testing/application'
import { createBrowserLauncher } from './browser-launcher'
import { findBrowser } from './find-browser'
import { PAGE_HOST, startPageServer } from './page-server'
import { createPageStorage } from './page-storage'

const reportUnexpected = vi.hoisted(() => vi.fn())
vi.mock('@tarn-forge/common/report-unexpected', () => ({ reportUnexpected }))

test('with a display the workbench has the only title bar, and no shortcut is created', {
  timeout: 120_000,
}, async () => {
  // Shortcuts would be created below HOME, so a temporary one makes them visible to the check at
  // the end.
  const home = tempFolder({ 'Desktop/notes.txt': '' })
  // The host sees a display, while the browser needs none.
  const XPP_BROWSER_ARGS = `${REMOTE_DEBUGGING_ENV.XPP_BROWSER_ARGS} --headless=new --screen-info={1920x1080}`
  const { page } = await startApplication({ env: { DISPLAY: ':none', HOME: home, XPP_BROWSER_ARGS } })

  await page.waitForSelector('.titlebar-controls', { hidden: true })
  await page.waitForFunction('innerWidth === 1280 && innerHeight === 800')
  // Zooming in leaves the page fewer CSS pixels: 1280 / 1.1 is about 1164. The reset must restore
  // the full width.
  for (const [direction, width] of [
    ['in', 1164],
    ['reset', 1280],
  ]) {
    await page.evaluate(`tarnForge.menuRelay('menu:zoom', '${direction}')`)
    await page.waitForFunction(`innerWidth === ${width}`)
  }
  const created = readdirSync(home, { recursive: true, encoding: 'utf8' })
  expect(created.filter((path) => /\.(desktop|menu)$/.test(path))).toEqual([])
})

/** Returns a browser that exits at once unless it is asked for a plain app window. */
function plainOnlyBrowser(): string {
  const program = join(tempFolder(), 'browser')
  // The notice and the installation also open their windows with `--app=`, so they get past this
  // script. `exec` replaces the shell, so the process that the launcher started is the browser
  // itself.
  const script = `#!/bin/sh\ncase "$*" in *--app=*) exec "${findBrowser()}" "$@" ;; esac\n`
  writeFileSync(program, script, { mode: 0o755 })
  return program
}

test.for([
  ['fails to install the web app', () => findBrowser()!],
  ['exits without a start-up window', plainOnlyBrowser],
] as const)(
  'a browser that %s opens a plain window, and is asked only twice',
  { timeout: 150_000 },
  async ([, find], { skip }) => {
    skip(find === plainOnlyBrowser && process.platform === 'win32', 'needs a shell script')
    reportUnexpected.mockClear()
    const program = find()
    const folder = tempFolder()
    const server = await startPageServer(folder)
    if (find === plainOnlyBrowser) onTestFinished(server.close)
    else server.close() // the manifest can't be fetched

    // These are the total reports after each start. The first two starts try both kinds of web app
    // and report their failures in one call each. At the third, both kinds have reached the limit
    // of 2 and are skipped, so the total stays at 2.
    for (const failures of [1, 2, 2]) {
      const launcher = createBrowserLauncher({
        programs: [program],
        profileFolder: join(folder, 'browser'),
        host: PAGE_HOST,
        port: server.port,
        headless: true,
        useWebApp: true,
        pageStorage: createPageStorage(folder),
        extraArguments: [],
      })
      const browser = await launcher.launch({ width: 500, height: 400, background: '#222222' })
      launcher.closeNotice()
      // Ends the browser even if an expectation below fails.
      onTestFinished(browser.kill)
      const targets = async () => (await browser.devtools.send('Target.getTargets')).targetInfos
      await expect
        .poll(targets)
        .toContainEqual(expect.objectContaining({ url: expect.stringContaining('/empty') }))
      // The next launcher uses the same profile folder, so this browser must have let go of it.
      await browser.close()
      const report = [expect.stringContaining('keeps its own title bar')]
      expect(reportUnexpected.mock.calls).toEqual(Array(failures).fill(report))
    }
  },
)

test('a browser that a policy forbids or that exits is given up at once, and the next one is used', async ({
  skip,
}) => {
  skip(process.platform === 'win32', 'needs a shell script')
  reportUnexpected.mockClear()
  const forbidden = join(tempFolder(), 'browser')
  const line = 'DevTools remote debugging is disallowed by the system admin.'
  // The script stays alive for a minute after printing the line, so giving up at once depends on
  // reading its error output, not on an exit.
  writeFileSync(forbidden, `#!/bin/sh\necho "${line}" >&2\nexec sleep 60\n`, { mode: 0o755 })
  const broken = join(tempFolder(), 'browser')
  writeFileSync(broken, '#!/bin/sh\nexit 3\n', { mode: 0o755 })
  // Without web apps a launch goes straight to the plain window, so a failure moves on to the next
  // program without any installation.
  const launcher = (programs: string[]) =>
    createBrowserLauncher({
      programs,
      profileFolder: tempFolder(),
      host: PAGE_HOST,
      port: 9,
      headless: true,
      useWebApp: false,
      pageStorage: createPageStorage(tempFolder()),
      extraArguments: [],
    })
  const window = { width: 500, height: 400, background: '#222222' }
  const browser = await launcher([forbidden, broken, findBrowser()!]).launch(window)
  await browser.close()
  // A report names the browser that is tried next, with the reason why the one before it failed.
  expect(reportUnexpected.mock.calls).toEqual([
    [expect.stringContaining(`Trying ${broken}: The policy RemoteDebuggingAllowed`)],
    [expect.stringMatching(`Trying ${findBrowser()}: .*exit code 3`)],
  ])
  // With no other program left, the launch rejects with the browser's own error.
  await expect(launcher([forbidden]).launch(window)).rejects.toThrow('The policy RemoteDebuggingAllowed')
})
