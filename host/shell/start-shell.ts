import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { createEmitter } from '@tarn-forge/common/emitter'
import { builtFile } from '../app-folder'
import { type Browser, startBrowser } from './browser'
import { openDataFolder } from './data-folder'
import type { DesktopShell, WindowOptions } from './desktop-shell'
import { findBrowser, MISSING_BROWSER } from './find-browser'
import { emptyPage, PAGE_HOST, PAGE_ORIGIN, startPageServer } from './page-server'
import { type BrowserWindow, createShellWindow } from './shell-window'

export interface ShellOptions {
  applicationName: string
  version: string
  /** The folder of the workbench page; nothing outside it is served. */
  pageFolder: string
  /** A development server that stands in for the page folder. */
  developmentServer?: string
  /** The first window's measures: the browser then starts with a window of that size. */
  firstWindow?: Pick<WindowOptions, 'width' | 'height' | 'background'>
}

const DEFAULT_WINDOW = { width: 1280, height: 800, background: '#1e1e1e' }

/** Opens the data folder and starts the browser. The first `openWindow` takes the window that comes with it. */
export async function startDesktopShell(options: ShellOptions): Promise<DesktopShell> {
  const program = findBrowser()
  if (!program) throw new Error(MISSING_BROWSER)
  const dataFolder = openDataFolder(options.applicationName)
  const server = await startPageServer(resolve(options.pageFolder))
  const pageAddress = options.developmentServer ?? `${PAGE_ORIGIN}/`
  const overlayScript = readFileSync(builtFile('shell-overlay.js'), 'utf8')
  const { width, height, background } = options.firstWindow ?? DEFAULT_WINDOW
  const browser: Browser = await startBrowser({
    program,
    profileFolder: join(dataFolder, 'browser'),
    host: PAGE_HOST,
    port: server.port,
    headless: process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY,
    address: emptyPage(background),
    width,
    height,
  })
  const { devtools } = browser

  const windows = new Map<string, BrowserWindow>()
  const windowOpened = createEmitter<[BrowserWindow]>()
  const allClosed = createEmitter<[]>()
  const willQuit = createEmitter<[]>()
  const activated = createEmitter<[]>()
  let lastId = 0
  let focused: BrowserWindow | null = null

  const newPages: import('devtools-protocol').Protocol.Target.TargetInfo[] = []
  let pageArrived = () => {}
  devtools.on('Target.targetCreated', ({ targetInfo }) => {
    if (targetInfo.type !== 'page') return
    newPages.push(targetInfo)
    pageArrived()
  })
  devtools.on('Target.targetInfoChanged', ({ targetInfo }) =>
    windows.get(targetInfo.targetId)?.describe(targetInfo),
  )
  devtools.on('Target.targetDestroyed', ({ targetId }) => {
    const window = windows.get(targetId)
    if (!window) return
    windows.delete(targetId)
    if (focused === window) focused = null
    window.gone()
    if (windows.size === 0) allClosed.emit()
  })
  await devtools.send('Target.setDiscoverTargets', { discover: true })

  async function nextPage() {
    while (newPages.length === 0) await new Promise<void>((resolve) => (pageArrived = resolve))
    return newPages.shift()!
  }

  // One after the other: a new window needs the one before it as its opener.
  let opening: Promise<unknown> = Promise.resolve()
  function openWindow(windowOptions: WindowOptions) {
    const opened = opening.then(() => openNextWindow(windowOptions))
    opening = opened.catch(() => {})
    return opened
  }

  async function openNextWindow(windowOptions: WindowOptions) {
    const opener = [...windows.values()][0]
    if (opener) {
      const address = JSON.stringify(emptyPage(windowOptions.background))
      await opener.run(`void window.open(${address}, '_blank', 'popup,noopener')`)
    }
    const window = await createShellWindow(++lastId, await nextPage(), windowOptions, {
      devtools,
      pageAddress,
      overlayScript,
    })
    windows.set(window.targetId, window)
    window.resize(windowOptions.width, windowOptions.height)
    window.onOverlayMessage((message) => {
      if (message.kind === 'focused') focused = window
      if (message.kind === 'blurred' && focused === window) focused = null
    })
    windowOpened.emit(window)
    return window
  }

  const missing = () => Promise.reject(new Error('not there yet'))
  return {
    dataFolder,
    version: options.version,
    versions: { shell: browser.version, runtime: process.versions.node },
    pageAddress,
    secrets: { values: () => ({}), lastsForRunOnly: true, set() {}, remove() {} },
    openWindow,
    windows: () => [...windows.values()],
    focusedWindow: () => focused,
    onWindowOpened: windowOpened.on,
    setMenu() {},
    menuRow: () => undefined,
    showMessage: missing,
    chooseFile: missing,
    chooseFolder: missing,
    chooseSavePath: missing,
    readClipboard: missing,
    writeClipboard: missing,
    reveal: missing,
    moveToRecycleBin: missing,
    openLink: missing,
    async quit() {
      for (const window of windows.values()) if (!(await window.mayLeave())) return
      willQuit.emit()
      await browser.close()
      server.close()
      process.exit(0)
    },
    onAllWindowsClosed: allClosed.on,
    onWillQuit: willQuit.on,
    onActivated: activated.on,
  }
}
