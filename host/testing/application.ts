import { type ChildProcess, spawn } from 'node:child_process'
import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import puppeteer, { type Page } from 'puppeteer-core'
import { onTestFinished } from 'vitest'
import { builtFile } from '../app-folder'
import { findBrowser } from '../shell/find-browser'
import { tempFolder } from './temp-folder'

export interface RunningApplication {
  /** The main window's page, with a person's keyboard and mouse. */
  page: Page
  /** Every workbench page that is open now. */
  pages(): Promise<Page[]>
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
  env?: Record<string, string>
}

const START_MS = 30_000

/**
 * Starts the built application as a user would, in a data folder of its own, and joins its browser.
 * It ends with the test that started it.
 */
export async function startApplication({
  aotRoot,
  dataFiles,
  env,
}: Options = {}): Promise<RunningApplication> {
  const dataFolder = tempFolder(dataFiles)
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

  const port = await waitFor(
    'the browser',
    () => readFileSync(join(dataFolder, 'browser', 'DevToolsActivePort'), 'utf8').split('\n')[0],
  )
  const browser = await puppeteer.connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null })
  onTestFinished(() => browser.disconnect())

  const pages = async () => {
    const open = await browser.pages()
    const hasWorkbench = await Promise.all(
      open.map((page) => page.evaluate(() => 'tarnForge' in globalThis).catch(() => false)),
    )
    return open.filter((_, index) => hasWorkbench[index])
  }
  const page = await waitFor('the workbench', async () => (await pages())[0])
  await page.waitForSelector('#editor-groups .editor-group.active', { timeout: START_MS })
  const splash = (await browser.pages()).find((open) => open.url().startsWith('data:'))
  await (await splash?.waitForSelector('body.ready'))?.click().catch(() => {
    // The splash is gone before the mouse button is up again.
  })
  return { page, pages, dataFolder, host, output: () => output, exited }

  async function waitFor<T>(what: string, look: () => T | undefined | Promise<T | undefined>): Promise<T> {
    const end = Date.now() + START_MS
    while (Date.now() < end && host.exitCode === null) {
      const found = await Promise.resolve()
        .then(look)
        .catch(() => undefined)
      if (found) return found
      await new Promise((resolve) => setTimeout(resolve, 50))
    }
    throw new Error(`${what} did not come up; the host printed:\n${output}`)
  }
}

/** The application itself opens no port; a test's browser does, through a start script of its own. */
export function browserWithTestPort(folder: string): string {
  const script = join(folder, 'browser-with-port.sh')
  writeFileSync(script, `#!/bin/sh\nexec "${findBrowser()}" --remote-debugging-port=0 "$@"\n`)
  chmodSync(script, 0o755)
  return script
}
