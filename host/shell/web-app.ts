// An installed web app may draw its own title bar, which a plain `--app` window may not.
import { createHash } from 'node:crypto'
import type { Devtools } from './devtools'
import { emptyPageUrl, SERVER_ORIGIN } from './page-server'

/** One of the ways in which the browser can show the application as a web app. */
export interface WebApp {
  /** The origin of its pages. */
  readonly origin: string
  readonly displayMode: 'unframed' | 'window-controls-overlay'
  readonly features: readonly string[]
}

/**
 * The preferred one: an isolated web app, whose windows have no menu, address or title bar of the browser. The feature
 * is experimental and needs the developer mode for isolated web apps, which a company's policy may switch off. Its id
 * is 32 bytes of our choice and the suffix 00 00 02 for development, in base32.
 */
export const UNFRAMED_APP: WebApp = {
  origin: 'isolated-app://a4dqobyha4dqobyha4dqobyha4dqobyha4dqobyha4dqobyha4dqaaac',
  displayMode: 'unframed',
  features: ['IsolatedWebApps', 'IsolatedWebAppDevMode', 'UnframedIwa'],
}

/** An ordinary web app. The browser adds a menu to its title bar. */
export const OVERLAY_APP: WebApp = {
  origin: SERVER_ORIGIN,
  displayMode: 'window-controls-overlay',
  features: ['DesktopPWAsWindowControlsOverlayWithNoToggle', 'DesktopPWAsElidedExtensionsMenu'],
}

export const manifestIdOf = ({ origin }: WebApp) => `${origin}/`

export const enableFeatures = ({ features }: WebApp) => [
  '--enable-devtools-pwa-handler',
  `--enable-features=${features.join(',')}`,
]

/** These replace `--app`. Don't use `--app-id`: with an id that isn't installed the browser stops responding. */
export const webAppArguments = (app: WebApp) => [
  '--no-startup-window',
  // Later windows would open with the size of the last one, and are white until their page has painted.
  '--window-size=10,10',
  ...enableFeatures(app),
]

/** The browser's id for the app: the start of a double SHA-256 hash, with the letters a to p as hex digits. */
export function webAppId(app: WebApp): string {
  const digest = createHash('sha256').update(manifestIdOf(app)).digest()
  const hex = createHash('sha256').update(digest).digest('hex').slice(0, 32)
  return hex.replace(/./g, (digit) => 'abcdefghijklmnop'.charAt(Number.parseInt(digit, 16)))
}

/** Call it before every launch: it also waits for the browser to load its list of apps. */
export function isWebAppInstalled(devtools: Devtools, app: WebApp): Promise<boolean> {
  return devtools.send('PWA.getOsAppState', { manifestId: manifestIdOf(app) }).then(
    () => true,
    () => false,
  )
}

/** Installs the app into the browser's profile, which takes several seconds. */
export async function installWebApp(devtools: Devtools, app: WebApp, background: string): Promise<void> {
  const manifestId = manifestIdOf(app)
  // An isolated app is installed from the server that it loads its pages through.
  const installUrlOrBundleUrl =
    app === UNFRAMED_APP ? `${SERVER_ORIGIN}/` : emptyPageUrl(app.origin, background)
  if (!(await isWebAppInstalled(devtools, app)))
    await devtools.send('PWA.install', { manifestId, installUrlOrBundleUrl })
  if (app === OVERLAY_APP)
    await devtools.send('PWA.changeAppUserSettings', { manifestId, displayMode: 'standalone' })
}

/** Opens a window of the app that shows the empty page. */
export async function openWebAppWindow(devtools: Devtools, app: WebApp, background: string): Promise<void> {
  await devtools.send('PWA.launch', {
    manifestId: manifestIdOf(app),
    url: emptyPageUrl(app.origin, background),
  })
}
