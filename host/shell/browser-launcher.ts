import { mkdtemp, rm } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isRecord } from '@tarn-forge/common/is-record'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { createStateFile } from '../disk/state-file'
import { type Browser, type BrowserOptions, startBrowser } from './browser'
import { writeBrowserPreferences } from './browser-preferences'
import type { WindowOptions } from './desktop-shell'
import type { Devtools } from './devtools'
import { emptyPageUrl } from './page-server'
import { type Geometry, isGeometry, NO_BORDER, placeWindow, type Rectangle, type Size } from './placement'
import { installWebApp, isWebAppInstalled, openWebApp, WEB_APP_ARGUMENTS } from './web-app'

export type FirstWindow = Pick<WindowOptions, 'width' | 'height' | 'background'>

interface LauncherOptions extends BrowserOptions {
  /** False to use a plain app window, in which the browser draws a title bar of its own. */
  useWebApp: boolean
}

interface BrowserLauncher {
  /** Starts the browser with one window that shows the empty page. */
  launch(first: FirstWindow): Promise<Browser>
  readonly geometryStore: GeometryStore
}

/** Keeps what the latest window measured, also across starts, so that the next one can open in place. */
export interface GeometryStore {
  border(): Size
  remember(geometry: Geometry): void
}

interface LaunchState {
  geometry?: Geometry
  /** The browser version that could not open the web app. */
  failedVersion?: string
}

/** Installing takes up to 6 seconds on an idle machine. */
const WEB_APP_TIMEOUT_MS = 25_000

/** Prefers a web app window, and falls back to a plain app window when the browser can't provide one. */
export function createBrowserLauncher({ useWebApp, ...options }: LauncherOptions): BrowserLauncher {
  const stateFile = createStateFile(join(options.profileFolder, 'launch-state.json'))
  let state = readState()

  function readState(): LaunchState {
    const content = stateFile.read()
    if (content.kind !== 'loaded' || !isRecord(content.value)) return {}
    const { geometry, failedVersion } = content.value
    return {
      geometry: isGeometry(geometry) ? geometry : undefined,
      failedVersion: typeof failedVersion === 'string' ? failedVersion : undefined,
    }
  }

  function remember(change: LaunchState) {
    const previous = JSON.stringify(state)
    state = { ...state, ...change }
    if (JSON.stringify(state) !== previous) stateFile.write(state).catch(reportUnexpected)
  }

  /** Returns whether the preferences could be written. Without them, installing would create shortcuts. */
  function prepareProfile(first: FirstWindow): boolean {
    try {
      const geometry = state.geometry ?? { workArea: { left: 0, top: 0, ...first }, border: NO_BORDER }
      writeBrowserPreferences(options.profileFolder, placeWindow(first, geometry))
      return true
    } catch (error) {
      reportUnexpected(error)
      return false
    }
  }

  const startWith = (windowArguments: string[], environment?: NodeJS.ProcessEnv) =>
    startBrowser({ ...options, environment, extraArguments: [...windowArguments, ...options.extraArguments] })

  /** Returns undefined after a failure, which is logged and rules out the web app for this browser version. */
  async function attempt<T>(browser: Browser, work: Promise<T>): Promise<T | undefined> {
    try {
      return await withTimeout(work)
    } catch (error) {
      reportUnexpected(`[shell] ${browser.version} keeps its own title bar: ${messageOf(error)}`)
      remember({ failedVersion: browser.version })
    }
  }

  /** Runs in a browser of its own, because the first window's bounds must be known before the browser starts. */
  async function install({ background }: FirstWindow) {
    // Not in the data folder, because the xdg scripts that the browser runs split a path at its spaces.
    const temporaryHome = await mkdtemp(join(tmpdir(), 'tarn-forge-install-'))
    const browser = await startWith(WEB_APP_ARGUMENTS, homeVariables(temporaryHome))
    const installing = installWebApp(browser.devtools, background)
    const workArea = await attempt(
      browser,
      installing.then(() => readPrimaryWorkArea(browser.devtools)),
    )
    if (workArea) remember({ geometry: { workArea, border: NO_BORDER } })
    await browser.close()
    await rm(temporaryHome, { recursive: true, force: true }).catch(reportUnexpected)
  }

  async function launchWebApp(first: FirstWindow, justInstalled = false): Promise<Browser | undefined> {
    if (state.failedVersion !== undefined || !prepareProfile(first)) return
    if (state.geometry) {
      const browser = await startWith(WEB_APP_ARGUMENTS)
      const open = async () => {
        const isInstalled = await isWebAppInstalled(browser.devtools)
        if (isInstalled) await openWebApp(browser.devtools, first.background)
        else if (justInstalled) throw new Error('the installed web app is missing')
        return isInstalled
      }
      if (await attempt(browser, open())) return browser
      await browser.close()
      if (state.failedVersion !== undefined) return
    }
    await install(first)
    return launchWebApp(first, true)
  }

  async function launch(first: FirstWindow): Promise<Browser> {
    const webApp = useWebApp && (await launchWebApp(first))
    if (webApp) return webApp

    prepareProfile(first)
    const browser = await startWith([`--app=${emptyPageUrl(first.background)}`])
    const wasUpdated = state.failedVersion !== undefined && state.failedVersion !== browser.version
    if (!useWebApp || !wasUpdated) return browser
    remember({ failedVersion: undefined })
    await browser.close()
    return launch(first)
  }

  return {
    launch,
    geometryStore: {
      border: () => state.geometry?.border ?? NO_BORDER,
      remember: (geometry) => remember({ geometry }),
    },
  }
}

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
