import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import puppeteer, { type Browser, type Page } from 'puppeteer-core'
import { createServer } from 'vite'
import { findBrowser } from '../../host/shell/find-browser'

interface TestPages {
  browser: Browser
  /** The URL of an empty page with the workbench's HTML skeleton, its styles and the fake bridge. */
  address: string
  close(): Promise<unknown>
}

/** Starts a browser and a development server for pages that load parts of the workbench. */
export async function startTestPages(): Promise<TestPages> {
  const [server, browser] = await Promise.all([startServer(), startBrowser()])
  return {
    browser,
    address: new URL('/test-page', server.resolvedUrls!.local[0]).href,
    close: () => Promise.all([browser.close(), server.close()]),
  }
}

/** Opens a page with the exports of the given modules of `src` as globals. It shares nothing with other pages. */
export async function openTestPage(browser: Browser, address: string, modules: string[]): Promise<Page> {
  const context = await browser.createBrowserContext()
  const page = await context.newPage()
  page.on('pageerror', (error) => console.error('in the page:', error))
  // Only one window of a browser has the focus; each page has to behave as if it were that one.
  await page.emulateFocusedPage(true)
  await page.goto(address)
  for (const module of modules)
    await page.evaluate(`import('/${module}.ts').then((all) => Object.assign(window, all))`)
  return page
}

const startBrowser = () =>
  puppeteer.launch({
    executablePath: findBrowser(),
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
    defaultViewport: VIEWPORT,
  })

export const VIEWPORT = { width: 1280, height: 800 }

async function startServer() {
  // Tests and benchmarks run with the project root as the working directory.
  const root = resolve('src')
  const fakeBridge = '<script type="module" src="/testing/fake-bridge.ts"></script>'
  const skeleton = readFileSync(`${root}/index.html`, 'utf8').replace(/<script.*<\/script>/, fakeBridge)
  const server = await createServer({
    configFile: false,
    root,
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
