import { type ChildProcess, spawn } from 'node:child_process'
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import puppeteer, { type Browser, type Page } from 'puppeteer-core'
import { builtFile } from '../app-folder'
import { onTeardown } from './on-teardown'
import { tempFolder } from './temp-folder'

interface RunningApplication extends RunningHost {
  /** The main window's page, with a person's keyboard and mouse. */
  page: Page
  /** Every workbench page that is open now. */
  pages(): Promise<Page[]>
}

interface RunningHost {
  /** The browser that the host draws its windows with, and the number of its process. */
  browser: Browser
  browserPid: number
  dataFolder: string
  host: ChildProcess
  /** What the host has printed so far. */
  output(): string
  /** Completes with the host's exit code. */
  exited: Promise<number | null>
}

interface Options {
  /** The metadata root; the application's own sample folder unless given. */
  aotRoot?: string
  /** What the data folder holds before the start: `settings.json`, say. */
  dataFiles?: Record<string, string>
  /** The data folder of an earlier start. */
  dataFolder?: string
  env?: Record<string, string>
}

const START_MS = 30_000

/** Starts the built application as a user would, up to a workbench that takes input. It ends with its test or test file. */
export async function startApplication(options?: Options): Promise<RunningApplication> {
  const started = await startHost(options)
  const { browser } = started
  const pages = async () => {
    const open = await browser.pages()
    const hasWorkbench = await Promise.all(
      open.map((page) => page.evaluate(() => 'tarnForge' in globalThis).catch(() => false)),
    )
    return open.filter((_, index) => hasWorkbench[index])
  }
  const page = await waitFor(started, 'the workbench', async () => (await pages())[0])
  await page.waitForSelector('#editor-groups .editor-group.active', { timeout: START_MS })
  await dismissSplash(browser)
  return { ...started, page, pages }
}

/** Starts the built application in a data folder of its own and joins its browser. */
export async function startHost({
  aotRoot,
  dataFiles,
  dataFolder = tempFolder(dataFiles),
  env,
}: Options = {}): Promise<RunningHost> {
  rmSync(portFile(dataFolder), { force: true })
  const host = spawn(process.execPath, [builtFile('main.mjs')], {
    env: {
      ...process.env,
      XPP_DATA_FOLDER: dataFolder,
      ...REMOTE_DEBUGGING_ENV,
      ...(aotRoot && { XPP_AOT_ROOT: aotRoot }),
      ...env,
    },
  })
  let output = ''
  host.stdout.on('data', (text) => (output += text))
  host.stderr.on('data', (text) => (output += text))
  const exited = new Promise<number | null>((resolve) => host.on('exit', resolve))
  onTeardown(async () => {
    host.kill('SIGTERM')
    await exited
  })

  const started = { dataFolder, host, output: () => output, exited }
  const joined = await waitFor(started, 'the browser', () => connectToBrowser(dataFolder))
  onTeardown(() => joined.browser.disconnect())
  return { ...started, ...joined }
}

/** For the host's environment: the application itself opens no port; a test's browser does. */
export const REMOTE_DEBUGGING_ENV = { XPP_BROWSER_ARGS: '--remote-debugging-port=0' }

const portFile = (dataFolder: string) => join(dataFolder, 'browser', 'DevToolsActivePort')

/** Fails until the browser of this data folder is up. */
export async function connectToBrowser(
  dataFolder: string,
): Promise<{ browser: Browser; browserPid: number }> {
  const [port] = readFileSync(portFile(dataFolder), 'utf8').split('\n')
  const browser = await puppeteer.connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null })
  const session = await browser.target().createCDPSession()
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  return { browser, browserPid: processInfo.find(({ type }) => type === 'browser')!.id }
}

/** Clicks the splash away once it can be, and answers what it said last. */
export async function dismissSplash(browser: Browser): Promise<string | null | undefined> {
  // The workbench's window may be there before the splash has its page.
  const target = await browser.waitForTarget((open) => open.url().startsWith('data:'), { timeout: START_MS })
  const splash = await target.page()
  const body = await splash?.waitForSelector('body.done')
  const text = await body?.$eval('#status', ({ textContent }) => textContent)
  await body?.click().catch(() => {
    // The splash is gone before the mouse button is up again.
  })
  return text
}

async function waitFor<T>(
  { host, output }: Pick<RunningHost, 'host' | 'output'>,
  what: string,
  look: () => T | undefined | Promise<T | undefined>,
): Promise<T> {
  const end = Date.now() + START_MS
  while (Date.now() < end && host.exitCode === null) {
    const found = await Promise.resolve()
      .then(look)
      .catch(() => undefined)
    if (found) return found
    await pause(50)
  }
  throw new Error(`${what} did not come up; the host printed:\n${output()}`)
}
