import { type ChildProcess, spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { onTeardown } from '@tarn-forge/testing/on-teardown'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import puppeteer, { type Browser, type Page } from 'puppeteer-core'
import { builtFile } from '../app-folder'
import { skipOnboarding } from './skip-onboarding'

interface RunningApplication extends RunningHost {
  /** The main window's page; its keyboard and mouse produce real input events. */
  page: Page
  /** Every workbench page that is open now. */
  pages(): Promise<Page[]>
}

interface RunningHost {
  /** The browser that renders the windows. */
  browser: Browser
  browserPid: number
  dataFolder: string
  host: ChildProcess
  /** What the host has printed so far. */
  output(): string
  /** Resolves with the host's exit code. */
  exited: Promise<number | null>
}

interface Options {
  /** The metadata root; the application's own sample folder unless given. */
  aotRoot?: string
  /** Files to put in the data folder before the start, for example `settings.json`. */
  dataFiles?: Record<string, string>
  /** The data folder of an earlier start. */
  dataFolder?: string
  env?: Record<string, string>
  /** Lets What's New and the tour appear, as they do for a new user. */
  withOnboarding?: boolean
}

/** Covers a first start on a busy machine, which installs the web app. */
const START_TIMEOUT_MS = 55_000

/** Starts the built application and waits until the workbench accepts input. It is stopped at teardown. */
export async function startApplication(options?: Options): Promise<RunningApplication> {
  const started = await startHost(options)
  const { browser } = started
  const pages = async () => {
    const open = await openPages(browser)
    const hasWorkbench = await Promise.all(
      open.map((page) => page.evaluate(() => 'tarnForge' in globalThis).catch(() => false)),
    )
    return open.filter((_, index) => hasWorkbench[index])
  }
  const page = await waitFor(started, 'the workbench', async () => (await pages())[0])
  await page.waitForSelector('#editor-groups .editor-group.active', { timeout: START_TIMEOUT_MS })
  await dismissSplash(browser)
  return { ...started, page, pages }
}

/** Starts the built application with its own data folder and connects to its browser. */
export async function startHost({
  aotRoot,
  dataFiles,
  dataFolder = tempFolder(dataFiles),
  env,
  withOnboarding,
}: Options = {}): Promise<RunningHost> {
  if (!withOnboarding) skipOnboarding(dataFolder)
  removePathSync(portFile(dataFolder))
  const started = spawnHost(dataFolder, {
    ...REMOTE_DEBUGGING_ENV,
    ...(aotRoot && { XPP_AOT_ROOT: aotRoot }),
    ...env,
  })
  const connection = await waitFor(started, 'the browser', async () =>
    (await showsPage(dataFolder)) ? connectToBrowser(dataFolder) : undefined,
  )
  onTeardown(() => connection.browser.disconnect())
  return { ...started, ...connection }
}

/** Starts the built application and collects what it prints. It is stopped at teardown. */
export function spawnHost(
  dataFolder: string,
  env: Record<string, string>,
): Omit<RunningHost, 'browser' | 'browserPid'> {
  const host = spawn(process.execPath, [builtFile('main.mjs')], {
    env: { ...process.env, XPP_DATA_FOLDER: dataFolder, ...env },
  })
  let output = ''
  for (const stream of [host.stdout, host.stderr])
    stream.setEncoding('utf8').on('data', (text) => (output += text))
  const exited = new Promise<number | null>((resolve) => host.on('exit', resolve))
  onTeardown(async () => {
    host.kill('SIGTERM')
    await exited
  })
  return { dataFolder, host, output: () => output, exited }
}

/** Puppeteer doesn't count the windows of an isolated web app among the browser's pages. */
async function openPages(browser: Browser): Promise<Page[]> {
  const isWindow = (url: string) => /^(http|isolated-app):/.test(url)
  const pages = await Promise.all(
    browser
      .targets()
      .filter((target) => isWindow(target.url()))
      // A window that is opening or closing also has targets that aren't pages.
      .map((target) => target.asPage().catch(() => undefined)),
  )
  return pages.filter((page) => page !== undefined)
}

/** Environment variables that make the browser open a debugging port, which it normally does not. */
export const REMOTE_DEBUGGING_ENV = { XPP_BROWSER_ARGS: '--remote-debugging-port=0' }

const portFile = (dataFolder: string) => join(dataFolder, 'browser', 'DevToolsActivePort')

const debuggingUrl = (dataFolder: string) =>
  `http://127.0.0.1:${readFileSync(portFile(dataFolder), 'utf8').split('\n')[0]}`

const WORKBENCH_OR_SPLASH = /^(http|isolated-app):\/\/[^/]+\/(splash\.html|\?selftest=1)?$/

/** False for the short-lived browser that installs the web app, which loads only its own page. */
async function showsPage(dataFolder: string): Promise<boolean> {
  const response = await fetch(`${debuggingUrl(dataFolder)}/json/list`)
  const targets = (await response.json()) as { url: string }[]
  return targets.some(({ url }) => WORKBENCH_OR_SPLASH.test(url))
}

/** Rejects if the browser that uses this data folder is not listening yet. */
export async function connectToBrowser(
  dataFolder: string,
): Promise<{ browser: Browser; browserPid: number }> {
  const browser = await puppeteer.connect({ browserURL: debuggingUrl(dataFolder), defaultViewport: null })
  const session = await browser.target().createCDPSession()
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  return { browser, browserPid: processInfo.find(({ type }) => type === 'browser')!.id }
}

/** Waits until the splash can be dismissed, clicks it, and returns its last status text. */
export async function dismissSplash(browser: Browser): Promise<string | null | undefined> {
  // The workbench window may open before the splash has loaded.
  const target = await browser.waitForTarget((open) => open.url().endsWith('/splash.html'), {
    timeout: START_TIMEOUT_MS,
  })
  const splash = await target.asPage()
  const body = await splash?.waitForSelector('body.done')
  const text = await body?.$eval('#status', ({ textContent }) => textContent)
  await body?.click().catch(() => {
    // The splash closes on mouse-down, so the mouse-up may fail.
  })
  return text
}

async function waitFor<T>(
  { host, output }: Pick<RunningHost, 'host' | 'output'>,
  what: string,
  probe: () => T | undefined | Promise<T | undefined>,
): Promise<T> {
  const deadline = Date.now() + START_TIMEOUT_MS
  while (Date.now() < deadline && host.exitCode === null) {
    const found = await Promise.resolve()
      .then(probe)
      .catch(() => undefined)
    if (found) return found
    await delay(50)
  }
  throw new Error(`${what} did not come up; the host printed:\n${output()}`)
}
