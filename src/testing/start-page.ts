/*
 * Each startPage call runs its own Vite server and browser, so the caller has to call close to end
 * both. The server answers /test-page with index.html, in which the fake bridge has taken the
 * place of the script tag.
 */
import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import puppeteer, { type Page } from 'puppeteer-core'
import { createServer } from 'vite'
import { findBrowser } from '../../host/shell/find-browser'

/** Tests and measurements run in the project's folder. */
const sourceFolder = resolve('src')

/**
 * Opens a real browser page with the workbench's skeleton and styles, a bridge that records its calls, and the
 * exports of the given modules of `src` as globals.
 */
export async function startPage(
  ...modules: string[]
): Promise<{ page: Page; close: () => Promise<unknown> }> {
  const [server, browser] = await Promise.all([startServer(), startBrowser()])
  const page = await browser.newPage()
  page.on('pageerror', (error) => console.error('in the page:', error))
  await page.goto(new URL('/test-page', server.resolvedUrls!.local[0]).href)
  // Imports run one after another, so with equal export names the later module wins.
  for (const module of modules)
    await page.evaluate(`import('/${module}.ts').then((all) => Object.assign(window, all))`)
  return { page, close: () => Promise.all([browser.close(), server.close()]) }
}

/**
 * Chromium refuses to run as root with its sandbox on. Windows has no getuid, hence the optional
 * call.
 */
const startBrowser = () =>
  puppeteer.launch({
    executablePath: findBrowser(),
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
    defaultViewport: { width: 1280, height: 800 },
  })

async function startServer() {
  const fakeBridge = '<script type="module" src="/testing/fake-bridge.ts"></script>'
  // The dot doesn't match line breaks, so the script element has to stand on one line to be
  // replaced.
  const skeleton = readFileSync(`${sourceFolder}/index.html`, 'utf8').replace(
    /<script.*<\/script>/,
    fakeBridge,
  )
  // Port 0 takes a free port, so the address is known only once the server listens.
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
