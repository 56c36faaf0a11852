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
import { installWebApp, openWebApp, WEB_APP_ARGUMENTS } from './web-app'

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

  function prepareProfile(first: FirstWindow) {
    const geometry = state.geometry ?? { workArea: { left: 0, top: 0, ...first }, border: NO_BORDER }
    writeBrowserPreferences(options.profileFolder, placeWindow(first, geometry))
  }

  const startWith = (windowArguments: string[], environment?: NodeJS.ProcessEnv) =>
    startBrowser({ ...options, environment, extraArguments: [...windowArguments, ...options.extraArguments] })

  /** Runs in a browser of its own, because the first window's bounds must be known before the browser starts. */
  async function install(first: FirstWindow) {
    prepareProfile(first)
    // Not in the data folder, because the xdg scripts that the browser runs split a path at its spaces.
    const temporaryHome = await mkdtemp(join(tmpdir(), 'tarn-forge-install-'))
    try {
      const { devtools, close } = await startWith(WEB_APP_ARGUMENTS, homeVariables(temporaryHome))
      const installing = installWebApp(devtools, first.background).then(() => readPrimaryWorkArea(devtools))
      const workArea = await withTimeout(installing).finally(close)
      remember({ geometry: { workArea, border: NO_BORDER } })
    } finally {
      await rm(temporaryHome, { recursive: true, force: true }).catch(reportUnexpected)
    }
  }

  /** Returns undefined if the web app isn't installed. */
  async function launchInstalled(first: FirstWindow): Promise<Browser | undefined> {
    prepareProfile(first)
    const browser = await startWith(WEB_APP_ARGUMENTS)
    let isOpen = false
    try {
      isOpen = await withTimeout(openWebApp(browser.devtools, first.background))
      return isOpen ? browser : undefined
    } finally {
      if (!isOpen) await browser.close()
    }
  }

  async function launchWebApp(first: FirstWindow): Promise<Browser> {
    // A profile without a stored geometry is new, so don't start a browser only to find the app missing.
    let browser = state.geometry && (await launchInstalled(first))
    if (browser) return browser
    await install(first)
    browser = await launchInstalled(first)
    if (!browser) throw new Error('the installed web app is missing')
    return browser
  }

  function launchPlain(first: FirstWindow): Promise<Browser> {
    try {
      prepareProfile(first)
    } catch (error) {
      reportUnexpected(error) // the window still opens, and is then moved into place
    }
    return startWith([`--app=${emptyPageUrl(first.background)}`])
  }

  async function launch(first: FirstWindow): Promise<Browser> {
    if (!useWebApp) return launchPlain(first)
    if (state.failedVersion !== undefined) {
      const browser = await launchPlain(first)
      if (browser.version === state.failedVersion) return browser
      // The browser was updated. Clearing the geometry repeats the installation, which may be incomplete.
      remember({ failedVersion: undefined, geometry: undefined })
      await browser.close()
    }
    try {
      return await launchWebApp(first)
    } catch (error) {
      const browser = await launchPlain(first)
      const [reason] = messageOf(error).split('\n')
      reportUnexpected(`[shell] ${browser.version} keeps its own title bar: ${reason}`)
      remember({ failedVersion: browser.version })
      return browser
    }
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
