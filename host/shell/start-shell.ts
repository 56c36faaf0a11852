import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { createEmitter } from '@tarn-forge/common/emitter'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { Theme } from '@tarn-forge/common/theme'
import { builtFile } from '../app-folder'
import { createBrowserLauncher, type FirstWindow } from './browser-launcher'
import { type BrowserWindows, createBrowserWindows } from './browser-windows'
import { recordBuildInUse } from './build-in-use'
import { moveToLocalFolder, openDataFolders, openFolder } from './data-folder'
import { openLink, reveal } from './desktop-files'
import type { DesktopShell } from './desktop-shell'
import { createDialogs } from './dialogs'
import { findBrowsers, missingBrowserMessage } from './find-browser'
import { gtkTheme } from './gtk-theme'
import { createApplicationMenu } from './menu'
import { INSTALLING_PAGE, PAGE_HOST, startPageServer } from './page-server'
import { createPageStorage } from './page-storage'
import { openProtectedStore } from './protected-store'
import { createQuitHandler } from './quit-handler'
import { moveToRecycleBin } from './recycle-bin'
import { claimDataFolder } from './single-instance'

interface ShellOptions {
  applicationName: string
  version: string
  /** The folder of the workbench page; nothing outside it is served. */
  pageFolder: string
  /** The URL of a development server to use instead of the page folder. */
  developmentServer?: string
  /** The browser starts with a window of this size, and the first `openWindow` takes it. */
  firstWindow?: FirstWindow
  /** How many windows the application opens at once when it starts. */
  windowsAtStart?: number
  /** Shown at the first start, which takes several seconds longer. */
  installingPage?: string
  /** Returns the theme that the user has chosen, if any; called before the browser starts. */
  readTheme?: (dataFolder: string) => Theme | undefined
  /** Exits the host process. */
  exit?: (code: number) => void
}

/**
 * Locks the data folder and launches the browser without waiting for it; `openWindow` may be called immediately.
 * Rejects with a user-facing message when there is no browser or the application is already running.
 */
export async function startDesktopShell({
  applicationName,
  version,
  pageFolder,
  developmentServer,
  firstWindow = { width: 1280, height: 800, background: '#1e1e1e' },
  windowsAtStart = 1,
  installingPage,
  readTheme,
  exit = process.exit,
}: ShellOptions): Promise<DesktopShell> {
  const programs = findBrowsers()
  if (programs.length === 0) throw new Error(missingBrowserMessage())

  const folders = openDataFolders(applicationName)
  const { dataFolder, localDataFolder } = folders
  const activated = createEmitter<[]>()
  /** Replaced when there are windows to quit. */
  let isQuitting = () => false
  const release = await claimDataFolder(dataFolder, {
    onSecondStart: activated.emit,
    isQuitting: () => isQuitting(),
  })
  if (release === 'notified') throw new Error('Tarnforge is running already; its window comes to the front.')
  if (release === 'denied')
    throw new Error('Tarnforge is running already, as administrator. Please switch to its window yourself.')
  recordBuildInUse(dataFolder)
  const profileFolder = await moveToLocalFolder(folders)
  openFolder(profileFolder)

  const server = await startPageServer(resolve(pageFolder))
  if (installingPage) server.publish({ [INSTALLING_PAGE]: installingPage })

  const headless = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
  const pageStorage = createPageStorage(profileFolder)
  const launcher = createBrowserLauncher({
    programs,
    profileFolder,
    host: PAGE_HOST,
    port: server.port,
    headless,
    // A development server is outside the web app's origin, where the browser would add an address bar.
    useWebApp: !headless && !developmentServer,
    pageStorage,
    environment: gtkTheme(profileFolder, readTheme?.(dataFolder)),
    extraArguments: process.env.XPP_BROWSER_ARGS?.match(/\S+/g) ?? [],
  })
  const windows: BrowserWindows = createBrowserWindows(firstWindow, {
    launch: (first) =>
      launcher.launch(first).catch((error: unknown) => quitHandler.exitWithError(messageOf(error))),
    geometryStore: launcher.geometryStore,
    developmentOrigin: developmentServer && new URL(developmentServer).origin,
    windowsAtStart,
    overlayScript: readFileSync(builtFile('shell-overlay.js'), 'utf8'),
    zoomFolder: join(dataFolder, 'zoom'),
    pageStorage,
    mayQuit: () => quitHandler.mayQuit(),
    openLink: (address) => void openLink(address).catch(reportUnexpected),
    onCrash: (reason) =>
      quitHandler.exitWithError(
        `Tarnforge has to end: the browser that draws its windows is gone (${reason}).`,
      ),
  })

  const quitHandler = createQuitHandler({
    windows,
    isUnattended: headless || process.env.XPP_SELFTEST === '1',
    releaseAndExit(code) {
      server.close()
      release()
      exit(code)
    },
  })
  isQuitting = quitHandler.isQuitting

  const menu = createApplicationMenu(windows.all)
  const dialogs = createDialogs((window) => windows.all().find((open) => open === window))
  windows.onOpened((window) => {
    window.onReadyToShow(launcher.closeNotice)
    menu.attach(window)
    dialogs.attach(window)
    window.onOverlayMessage((message) => {
      if (message.kind === 'link-followed') openLink(message.address).catch(reportUnexpected)
    })
  })
  activated.on(() => {
    const window = windows.latest()
    window?.show()
    window?.focus()
  })

  /** Only the application's own origin has clipboard permission, and only while the page has the focus. */
  async function readClipboard() {
    const window = windows.all().find(({ showsOwnPage }) => showsOwnPage)
    if (!window) throw new Error('the clipboard needs an open window')
    return String(await window.runFocused('navigator.clipboard.readText()'))
  }

  // Each data folder has its own secrets. They are read while the browser starts.
  const store = process.env.XPP_DATA_FOLDER ? `${applicationName} ${dataFolder}` : applicationName
  const secrets = await openProtectedStore(store)
  return {
    dataFolder,
    localDataFolder,
    version,
    pageAddress: developmentServer ?? '/',
    secrets,
    publishPage(name, html, script) {
      server.publish({ [`${name}.html`]: html, [`${name}.js`]: script })
      return `/${name}.html`
    },
    openWindow: windows.open,
    windows: windows.all,
    focusedWindow: windows.focused,
    onWindowOpened: windows.onOpened,
    setMenu: menu.set,
    installedMenu: menu.installed,
    menuRow: menu.row,
    showMessage: dialogs.showMessage,
    chooseFile: dialogs.chooseFile,
    chooseFolder: dialogs.chooseFolder,
    chooseSavePath: dialogs.chooseSavePath,
    readClipboard,
    reveal,
    moveToRecycleBin,
    openLink,
    quit: quitHandler.quit,
    setQuitGuard: quitHandler.setQuitGuard,
    finishBeforeQuit: quitHandler.finishBeforeQuit,
    onQuitDelayed: quitHandler.onQuitDelayed,
    onWillQuit: quitHandler.onWillQuit,
    onAllWindowsClosed: windows.onAllClosed,
    onActivated: (listener) => activated.on(() => isQuitting() || listener()),
  }
}
