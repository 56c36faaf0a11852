import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import puppeteer, { type Page } from 'puppeteer-core'
import { createServer } from 'vite'
import { afterAll } from 'vitest'
import { findBrowser } from '../../host/shell/find-browser'

declare global {
  /** What the page called on the bridge, oldest first: the member, then its arguments. */
  var calls: unknown[][]
  /** What a bridge request answers from now on; `{ ok: true }` unless set. */
  var answers: Record<string, unknown>
  /** Raises a push of the host: `push('layout.onToggleSidebar')`. */
  var push: (member: string, ...payload: unknown[]) => void
}

const sourceFolder = fileURLToPath(new URL('..', import.meta.url))

/**
 * Opens a real browser page with the workbench's skeleton and styles, a bridge that records its calls, and the
 * exports of the given modules of `src` as globals. Page and browser end with the test file.
 */
export async function openPageWith(...modules: string[]): Promise<Page> {
  const [server, browser] = await Promise.all([startServer(), startBrowser()])
  afterAll(() => Promise.all([browser.close(), server.close()]))

  const page = await browser.newPage()
  page.on('pageerror', (error) => console.error('in the page:', error))
  await page.evaluateOnNewDocument(fakeBridge)
  await page.goto(new URL('/test-page', server.resolvedUrls!.local[0]).href)
  for (const module of modules)
    await page.evaluate(`import('/${module}.ts').then((all) => Object.assign(window, all))`)
  return page
}

const startBrowser = () =>
  puppeteer.launch({
    executablePath: findBrowser(),
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
    defaultViewport: { width: 1280, height: 800 },
  })

async function startServer() {
  const skeleton = readFileSync(`${sourceFolder}/index.html`, 'utf8').replace(/<script.*<\/script>/, '')
  const server = await createServer({
    configFile: false,
    root: sourceFolder,
    logLevel: 'error',
    server: { port: 0, hmr: false, watch: null },
    optimizeDeps: { noDiscovery: true },
    plugins: [
      {
        name: 'test-page',
        configureServer: ({ middlewares, transformIndexHtml }) => {
          middlewares.use('/test-page', async (_request, response) => {
            response.setHeader('content-type', 'text/html')
            response.end(await transformIndexHtml('/test-page', skeleton))
          })
        },
      },
    ],
  })
  return server.listen()
}

/** Runs in the page, before its own code. */
function fakeBridge() {
  const listeners: Record<string, ((...payload: unknown[]) => void)[]> = {}
  window.calls = []
  window.answers = {}
  window.push = (member, ...payload) => {
    for (const listener of listeners[member] ?? []) listener(...payload)
  }

  const member =
    (name: string) =>
    (listener: () => void, ...rest: unknown[]) => {
      if (/(^|\.)on[A-Z]/.test(name)) return void (listeners[name] ??= []).push(listener)
      window.calls.push([name, ...(listener === undefined ? [] : [listener]), ...rest])
      return Promise.resolve(window.answers[name] ?? { ok: true })
    }
  const members = (prefix: string) => new Proxy({}, { get: (_, name: string) => member(prefix + name) })
  const bridge = new Proxy(
    {},
    {
      get: (_, name: string) =>
        /^(menuRelay|onMenuCommand)$/.test(name) ? member(name) : members(`${name}.`),
    },
  )
  Object.assign(window, { tarnForge: bridge })
}
