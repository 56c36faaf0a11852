// An installed web app may draw its own title bar ("window controls overlay"), which a plain `--app` window may not.
import { createHash } from 'node:crypto'
import type { Devtools } from './devtools'
import { emptyPageUrl, PAGE_ORIGIN } from './page-server'

export const MANIFEST_ID = `${PAGE_ORIGIN}/`

/** These replace `--app`. Don't use `--app-id`: with an id that isn't installed the browser stops responding. */
export const WEB_APP_ARGUMENTS = [
  '--no-startup-window',
  '--enable-devtools-pwa-handler',
  '--enable-features=DesktopPWAsWindowControlsOverlayWithNoToggle,DesktopPWAsElidedExtensionsMenu',
]

/** The browser's id for the app: the start of a double SHA-256 hash, with the letters a to p as hex digits. */
export function webAppId(): string {
  const digest = createHash('sha256').update(MANIFEST_ID).digest()
  const hex = createHash('sha256').update(digest).digest('hex').slice(0, 32)
  return hex.replace(/./g, (digit) => 'abcdefghijklmnop'.charAt(Number.parseInt(digit, 16)))
}

/** Call it before every launch: it also waits for the browser to load its list of apps. */
function isWebAppInstalled(devtools: Devtools): Promise<boolean> {
  return devtools.send('PWA.getOsAppState', { manifestId: MANIFEST_ID }).then(
    () => true,
    () => false,
  )
}

/** Installs the app into the browser's profile, which takes several seconds. */
export async function installWebApp(devtools: Devtools, background: string): Promise<void> {
  const manifestId = MANIFEST_ID
  if (!(await isWebAppInstalled(devtools)))
    await devtools.send('PWA.install', { manifestId, installUrlOrBundleUrl: emptyPageUrl(background) })
  await devtools.send('PWA.changeAppUserSettings', { manifestId, displayMode: 'standalone' })
}

/** Returns false if the app isn't installed. */
export async function openWebApp(devtools: Devtools, background: string): Promise<boolean> {
  if (!(await isWebAppInstalled(devtools))) return false
  await devtools.send('PWA.launch', { manifestId: MANIFEST_ID, url: emptyPageUrl(background) })
  return true
}
