import { type ChildProcess, spawn } from 'node:child_process'
import { chmodSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import puppeteer, { type Browser, type Page } from 'puppeteer-core'
import { onTestFinished } from 'vitest'
import { builtFile } from '../app-folder'
import { findBrowser } from '../shell/find-browser'
import { tempFolder } from './temp-folder'

export interface RunningApplication extends RunningHost {
  /** The main window's page, with a person's keyboard and mouse. */
  page: Page
  /** Every workbench page that is open now. */
  pages(): Promise<Page[]>
}

export interface RunningHost {
  /** The browser that the host draws its windows with. */
  browser: Browser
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

/** Starts the built application as a user would, up to a workbench that takes input. It ends with its test. */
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
  const portFile = join(dataFolder, 'browser', 'DevToolsActivePort')
  rmSync(portFile, { force: true })
  const host = spawn(process.execPath, [builtFile('main.mjs')], {
    env: {
      ...process.env,
      XPP_DATA_FOLDER: dataFolder,
      XPP_BROWSER: browserWithTestPort(dataFolder),
      ...(aotRoot && { XPP_AOT_ROOT: aotRoot }),
      ...env,
    },
  })
  let output = ''
  host.stdout.on('data', (text) => (output += text))
  host.stderr.on('data', (text) => (output += text))
  const exited = new Promise<number | null>((resolve) => host.on('exit', resolve))
  onTestFinished(async () => {
    host.kill('SIGTERM')
    await exited
  })

  const started = { dataFolder, host, output: () => output, exited }
  const port = await waitFor(started, 'the browser', () => readFileSync(portFile, 'utf8').split('\n')[0])
  const browser = await puppeteer.connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null })
  onTestFinished(() => browser.disconnect())
  return { ...started, browser }
}

/** Clicks the splash away once it can be, and answers what it said last. */
export async function dismissSplash(browser: Browser): Promise<string | null | undefined> {
  const splash = (await browser.pages()).find((open) => open.url().startsWith('data:'))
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
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
  throw new Error(`${what} did not come up; the host printed:\n${output()}`)
}

/** The process of the browser that draws the windows: its lock is named "<machine>-<process>". */
export function browserOf(dataFolder: string): number {
  const lock = readlinkSync(join(dataFolder, 'browser', 'SingletonLock'))
  return Number(lock.split('-').at(-1))
}

/** The application itself opens no port; a test's browser does, through a start script of its own. */
export function browserWithTestPort(folder: string): string {
  const script = join(folder, 'browser-with-port.sh')
  writeFileSync(script, `#!/bin/sh\nexec "${findBrowser()}" --remote-debugging-port=0 "$@"\n`)
  chmodSync(script, 0o755)
  return script
}
