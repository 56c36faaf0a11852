// The windows belong to a web app installed in the browser's profile, which lets the page draw the title bar. It is
// installed at the first start: an isolated web app without any of the browser's controls if possible, else an ordinary
// one. Without either, the windows are plain `--app` windows. A kind that fails at two starts in a row isn't tried
// again with the same version of the browser; to retry, delete `browser/launch-state.json` in the local data folder.
import { mkdtemp } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { removePath } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { isRecord, isStringArray, optionalString } from '@tarn-forge/common/type-guards'
import { createStateFile } from '../disk/state-file'
import { type Browser, type BrowserOptions, startBrowser } from './browser'
import { writeBrowserPreferences } from './browser-preferences'
import type { WindowOptions } from './desktop-shell'
import { DebuggingForbiddenError, type Devtools } from './devtools'
import { gtkTheme } from './gtk-theme'
import { emptyPageUrl, INSTALLING_PAGE, SERVER_ORIGIN } from './page-server'
import type { PageStorage } from './page-storage'
import { type Geometry, isGeometry, NO_BORDER, placeWindow, type Rectangle, type Size } from './placement'
import { poll } from './poll'
import {
  enableFeatures,
  installWebApp,
  isWebAppInstalled,
  OVERLAY_APP,
  openWebAppWindow,
  UNFRAMED_APP,
  type WebApp,
  webAppArguments,
} from './web-app'

export type FirstWindow = Pick<WindowOptions, 'width' | 'height' | 'background'>

export interface LaunchedBrowser extends Browser {
  /** The web app whose windows it shows; undefined if they are plain app windows. */
  readonly webApp?: WebApp
}

interface LauncherOptions extends Omit<BrowserOptions, 'program'> {
  /** The browsers to use, in this order. Another one is tried only if those before it can't be used. */
  programs: string[]
  /** False to use a plain app window, in which the browser draws a title bar of its own. */
  useWebApp: boolean
  pageStorage: PageStorage
}

interface BrowserLauncher {
  /** Starts the browser with one window that shows the empty page. */
  launch(first: FirstWindow): Promise<LaunchedBrowser>
  /** Closes the notice that an installation shows. Call it when a window shows its page. */
  closeNotice(): void
  readonly geometryStore: GeometryStore
}

/** Keeps what the latest window measured, also across starts, so that the next one can open in place. */
export interface GeometryStore {
  border(): Size
  remember(geometry: Geometry): void
}

interface LaunchState {
  geometry?: Geometry
  /** The origins of the web apps whose installation has finished. */
  installed?: string[]
  /** The browser version in which web apps failed, and at how many starts in a row, by origin. */
  failed?: { version: string; starts: Record<string, number> }
  /** The browser version whose unframed windows have been checked. */
  checkedVersion?: string
}

/** Installing takes up to 6 seconds on an idle machine. */
const WEB_APP_TIMEOUT_MS = 45_000
/** A single failure may only mean that the machine was busy. After these, the browser version isn't tried again. */
const MAX_FAILED_STARTS = 2
const INSTALLING_WINDOW = `--app=${SERVER_ORIGIN}/${INSTALLING_PAGE}`
/** A new window is framed for a moment. */
const UNFRAMED_TIMEOUT_MS = 5_000

/** Prefers a web app window, and falls back to a plain app window when the browser can't provide one. */
export function createBrowserLauncher({
  useWebApp,
  pageStorage,
  programs,
  ...others
}: LauncherOptions): BrowserLauncher {
  const [program = '', ...otherPrograms] = programs
  const options = { ...others, program }
  const stateFile = createStateFile(join(options.profileFolder, 'launch-state.json'))
  let isUnread = false
  let state = readState()
  let notice: Promise<() => void> | undefined

  function readState(): LaunchState {
    const content = stateFile.read()
    isUnread = content.kind === 'unreadable'
    if (content.kind !== 'loaded' || !isRecord(content.value)) return {}
    const { geometry, installed, failed, checkedVersion } = content.value
    return {
      geometry: isGeometry(geometry) ? geometry : undefined,
      installed: isStringArray(installed) ? installed : undefined,
      failed: isFailure(failed) ? failed : undefined,
      checkedVersion: optionalString(checkedVersion),
    }
  }

  function remember(change: LaunchState) {
    const previous = JSON.stringify(state)
    // At the start, the file may have been locked.
    state = { ...(isUnread && readState()), ...state, ...change }
    if (JSON.stringify(state) !== previous) stateFile.write(state).catch(reportUnexpected)
  }

  function prepareProfile(first: FirstWindow, app?: WebApp) {
    const bounds = placeWindow(first, state.geometry ?? unknownGeometry(first))
    try {
      writeBrowserPreferences(options.profileFolder, bounds, app)
    } catch (error) {
      // The disk is full, or the file is locked. The window still opens, and is then moved into place.
      reportUnexpected(error)
    }
  }

  const startWith = (...windowArguments: string[]) =>
    startBrowser({ ...options, extraArguments: [...windowArguments, ...options.extraArguments] })

  /** Runs invisibly in a browser of its own, which creates its shortcuts in another home folder. */
  async function install(app: WebApp, first: FirstWindow) {
    prepareProfile(first)
    const temporaryHome = await createTemporaryFolder()
    try {
      const { devtools, close } = await startBrowser({
        ...options,
        headless: true,
        environment: { ...options.environment, ...homeVariables(temporaryHome) },
        extraArguments: [INSTALLING_WINDOW, ...enableFeatures(app), ...options.extraArguments],
      })
      const installing = async () => {
        const page = await devtools.attach(await findWindow(devtools, SERVER_ORIGIN))
        await pageStorage.importFrom(page)
        await installWebApp(devtools, app, first.background)
      }
      await withTimeout(installing()).finally(close)
      remember({ installed: [...(state.installed ?? []), app.origin] })
    } finally {
      await removeFolder(temporaryHome)
    }
  }

  /**
   * Shows the user that the application is starting, until the first window does. The plain window has a browser and a
   * profile of its own, because the one that is being set up restarts meanwhile.
   */
  async function openNotice(first: FirstWindow): Promise<() => void> {
    const profileFolder = await createTemporaryFolder()
    let browser: Browser | undefined
    const close = async () => {
      await browser?.close()
      await removeFolder(profileFolder)
    }
    try {
      writeBrowserPreferences(profileFolder, placeWindow(first, unknownGeometry(first)))
      browser = await startBrowser({
        ...options,
        profileFolder,
        // The page is dark in every theme.
        environment: { ...options.environment, ...gtkTheme(profileFolder, 'dark') },
        extraArguments: [INSTALLING_WINDOW, ...options.extraArguments],
      })
      await withTimeout(showNotice(browser.devtools, first))
    } catch (error) {
      if (error instanceof DebuggingForbiddenError) {
        await close()
        throw error
      }
      reportUnexpected(error)
    }
    return () => void close().catch(reportUnexpected)
  }

  async function showNotice(devtools: Devtools, first: FirstWindow) {
    const workArea = await readPrimaryWorkArea(devtools)
    remember({ geometry: { workArea, border: NO_BORDER } })
    const targetId = await findWindow(devtools, SERVER_ORIGIN)
    const page = await devtools.attach(targetId)
    const isLoaded = async () => {
      const expression = "document.readyState === 'complete' && document.title !== ''"
      // The call fails while the page is being loaded.
      const answer = await page.send('Runtime.evaluate', { expression }).catch(() => undefined)
      return answer?.result.value === true
    }
    await poll(isLoaded, WEB_APP_TIMEOUT_MS, 'the page did not load')
    const { windowId } = await devtools.send('Browser.getWindowForTarget', { targetId })
    const bounds = placeWindow(first, { workArea, border: NO_BORDER })
    await devtools.send('Browser.setWindowBounds', { windowId, bounds })
  }

  /** Returns undefined if the web app isn't installed. */
  async function launchInstalled(app: WebApp, first: FirstWindow): Promise<LaunchedBrowser | undefined> {
    prepareProfile(first, app)
    const browser = await startWith(...webAppArguments(app))
    let isOpen = false
    const open = async () => {
      if (!(await isWebAppInstalled(browser.devtools, app))) return false
      await allowPageFeatures(browser.devtools, app)
      await openWebAppWindow(browser.devtools, app, first.background)
      if (app === UNFRAMED_APP && state.checkedVersion !== browser.version) {
        await assertUnframed(browser.devtools)
        remember({ checkedVersion: browser.version })
      }
      return true
    }
    try {
      isOpen = await withTimeout(open())
      return isOpen ? { ...browser, webApp: app } : undefined
    } finally {
      if (!isOpen) await browser.close()
    }
  }

  async function launchWebApp(app: WebApp, first: FirstWindow): Promise<LaunchedBrowser> {
    // After an interrupted installation the browser would open the app in a tab.
    let browser = state.installed?.includes(app.origin) && (await launchInstalled(app, first))
    if (browser) return browser
    notice ??= openNotice(first)
    await notice
    await install(app, first)
    browser = await launchInstalled(app, first)
    if (!browser) throw new Error('the installed web app is missing')
    return browser
  }

  function launchPlain(first: FirstWindow): Promise<LaunchedBrowser> {
    prepareProfile(first)
    return startWith(`--app=${emptyPageUrl(SERVER_ORIGIN, first.background)}`)
  }

  async function launch(first: FirstWindow): Promise<LaunchedBrowser> {
    try {
      const browser = await launchCurrent(first)
      await assertDebuggable(browser)
      return browser
    } catch (error) {
      const next = otherPrograms.shift()
      if (!next) throw error
      reportUnexpected(`[shell] Trying ${next}: ${messageOf(error)}`)
      options.program = next
      notice = undefined
      return launch(first)
    }
  }

  async function launchCurrent(first: FirstWindow): Promise<LaunchedBrowser> {
    if (!useWebApp) return launchPlain(first)
    const failedStarts = { ...state.failed?.starts }
    const failures = new Set<string>()
    let browser: LaunchedBrowser | undefined
    for (const app of [UNFRAMED_APP, OVERLAY_APP]) {
      const failedBefore = failedStarts[app.origin] ?? 0
      if (browser || failedBefore >= MAX_FAILED_STARTS) continue
      try {
        browser = await launchWebApp(app, first)
        delete failedStarts[app.origin]
      } catch (error) {
        if (error instanceof DebuggingForbiddenError) throw error
        failures.add(messageOf(error).split('\n')[0]!)
        failedStarts[app.origin] = failedBefore + 1
      }
    }
    browser ??= await launchPlain(first)

    if (state.failed && state.failed.version !== browser.version) {
      // The browser was updated.
      remember({ failed: undefined, installed: undefined })
      await browser.close()
      return launch(first)
    }
    if (failures.size > 0) {
      const part = browser.webApp ? 'menu' : 'title bar'
      reportUnexpected(`[shell] ${browser.version} keeps its own ${part}: ${[...failures].join('; ')}`)
    }
    const hasFailed = Object.keys(failedStarts).length > 0
    remember({ failed: hasFailed ? { version: browser.version, starts: failedStarts } : undefined })
    return browser
  }

  return {
    launch,
    closeNotice() {
      notice?.then((close) => close()).catch(reportUnexpected)
      notice = undefined
    },
    geometryStore: {
      border: () => state.geometry?.border ?? NO_BORDER,
      remember: (geometry) => remember({ geometry }),
    },
  }
}

function isFailure(value: unknown): value is NonNullable<LaunchState['failed']> {
  return (
    isRecord(value) &&
    typeof value.version === 'string' &&
    isRecord(value.starts) &&
    Object.values(value.starts).every(Number.isInteger)
  )
}

/** Must precede the first window, which otherwise shows a title bar until it may manage its own. */
async function allowPageFeatures(devtools: Devtools, app: WebApp) {
  if (app !== UNFRAMED_APP) return
  await devtools.send('Browser.grantPermissions', {
    origin: app.origin,
    permissions: ['windowManagement', 'clipboardReadWrite', 'clipboardSanitizedWrite'],
  })
}

/** Waits until a window shows a page of this origin. */
function findWindow(devtools: Devtools, origin: string): Promise<string> {
  const find = async () => {
    const { targetInfos } = await devtools.send('Target.getTargets')
    return targetInfos.find(({ url }) => url.startsWith(`${origin}/`))?.targetId
  }
  return poll(find, WEB_APP_TIMEOUT_MS, 'the browser opened no window')
}

/** A policy can allow the protocol for the browser, but not for its pages. */
async function assertDebuggable({ devtools, webApp, close }: LaunchedBrowser) {
  try {
    await devtools.attach(await findWindow(devtools, webApp?.origin ?? SERVER_ORIGIN))
  } catch (error) {
    await close()
    throw error
  }
}

/** A browser that can install isolated web apps, but not remove their frame, would show them with a title bar. */
async function assertUnframed(devtools: Devtools) {
  const page = await devtools.attach(await findWindow(devtools, UNFRAMED_APP.origin))
  const expression = `matchMedia('(display-mode: ${UNFRAMED_APP.displayMode})').matches`
  const isUnframed = async () => {
    // The call fails while the page is being loaded.
    const answer = await page.send('Runtime.evaluate', { expression }).catch(() => undefined)
    return answer?.result.value === true
  }
  await poll(isUnframed, UNFRAMED_TIMEOUT_MS, 'its isolated web apps have a frame')
}

/** Not in the data folder, because the xdg scripts that the browser runs split a path at its spaces. */
const createTemporaryFolder = () => mkdtemp(join(tmpdir(), 'tarn-forge-install-'))

const removeFolder = (folder: string) => removePath(folder).catch(reportUnexpected)

/** Installing may create shortcuts before the preference removes them. On Linux this keeps them from the user's home. */
function homeVariables(home: string): NodeJS.ProcessEnv {
  if (process.platform !== 'linux') return {}
  return {
    XAUTHORITY: process.env.XAUTHORITY ?? join(homedir(), '.Xauthority'),
    HOME: home,
    XDG_CONFIG_HOME: home,
    XDG_DATA_HOME: home,
  }
}

/** For a first start, which has measured no screen yet. */
const unknownGeometry = (first: Size): Geometry => ({
  workArea: { left: 0, top: 0, width: first.width, height: first.height },
  border: NO_BORDER,
})

async function readPrimaryWorkArea(devtools: Devtools): Promise<Rectangle> {
  const { screenInfos } = await devtools.send('Emulation.getScreenInfos')
  const screen = screenInfos.find(({ isPrimary }) => isPrimary)
  if (!screen) throw new Error('the browser reports no primary screen')
  return {
    left: screen.availLeft,
    top: screen.availTop,
    width: screen.availWidth,
    height: screen.availHeight,
  }
}

function withTimeout<T>(work: Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(new Error(`no response within ${WEB_APP_TIMEOUT_MS / 1000} seconds`))
    const timer = setTimeout(giveUp, WEB_APP_TIMEOUT_MS)
    work.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}
