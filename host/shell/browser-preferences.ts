import { join } from 'node:path'
import { fieldsOf, isRecord } from '@tarn-forge/common/type-guards'
import { createStateFile } from '../disk/state-file'
import { emptyPageUrl, INSTALLING_PAGE, PAGE_HOST } from './page-server'
import { dotInside, type Rectangle } from './placement'
import { manifestIdOf, OVERLAY_APP, UNFRAMED_APP, type WebApp, webAppId } from './web-app'

/**
 * Sets the bounds of the first window, and keeps the web apps out of the system's menus and off the desktop. Call it
 * while the browser isn't running. `app` is the web app that will be shown, if any.
 */
export function writeBrowserPreferences(profileFolder: string, bounds: Rectangle, app?: WebApp): void {
  const file = createStateFile(join(profileFolder, 'Default', 'Preferences'))
  const content = file.read()
  const preferences = content.kind === 'loaded' && isRecord(content.value) ? content.value : {}

  const dot = storedPlacement(dotInside(bounds))
  section(preferences, 'browser').app_window_placement = {
    [`_crx_${webAppId(UNFRAMED_APP)}`]: dot,
    [`_crx_${webAppId(OVERLAY_APP)}`]: dot,
    [`${PAGE_HOST}_/empty`]: storedPlacement(bounds),
    // Its title shows the address until the page has loaded.
    [`${PAGE_HOST}_/${INSTALLING_PAGE}`]: dot,
  }
  const webApps = section(section(preferences, 'profile'), 'web_app')
  webApps.policy_settings = [UNFRAMED_APP, OVERLAY_APP].map((app) => ({
    manifest_id: manifestIdOf(app),
    force_unregister_os_integration: true,
  }))
  // The menu of the title bar can't uninstall an app that seems to come from an administrator. It would close all windows.
  section(webApps, 'install').forcelist =
    app === OVERLAY_APP ? [{ url: emptyPageUrl(app.origin, ''), default_launch_container: 'window' }] : []
  // The browser's password manager would offer to keep an API key in the profile, outside the protected store.
  preferences.credentials_enable_service = false
  file.writeSync(preferences)
}

const storedPlacement = ({ left, top, width, height }: Rectangle) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
  maximized: false,
})

/** Returns the object under `key`, creating it if needed. */
function section(parent: Record<string, unknown>, key: string): Record<string, unknown> {
  const child = fieldsOf(parent[key])
  parent[key] = child
  return child
}
