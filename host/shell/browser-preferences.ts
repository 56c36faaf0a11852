import { join } from 'node:path'
import { isRecord } from '@tarn-forge/common/is-record'
import { createStateFile } from '../disk/state-file'
import { PAGE_HOST } from './page-server'
import type { Rectangle } from './placement'
import { MANIFEST_ID, webAppId } from './web-app'

/**
 * Sets the bounds of the first window, and keeps the web app out of the system's menus and off the desktop. Call it
 * while the browser isn't running. `--window-size` is no alternative, because it overrides every later window too.
 */
export function writeBrowserPreferences(
  profileFolder: string,
  { left, top, width, height }: Rectangle,
): void {
  const file = createStateFile(join(profileFolder, 'Default', 'Preferences'))
  const content = file.read()
  const preferences = content.kind === 'loaded' && isRecord(content.value) ? content.value : {}

  const placement = { left, top, right: left + width, bottom: top + height, maximized: false }
  section(preferences, 'browser').app_window_placement = {
    [`_crx_${webAppId()}`]: placement,
    [`${PAGE_HOST}_/empty`]: placement,
  }
  section(section(preferences, 'profile'), 'web_app').policy_settings = [
    { manifest_id: MANIFEST_ID, force_unregister_os_integration: true },
  ]
  // The browser's password manager would offer to keep an API key in the profile, outside the protected store.
  preferences.credentials_enable_service = false
  file.writeSync(preferences)
}

/** Returns the object under `key`, creating it if needed. */
function section(parent: Record<string, unknown>, key: string): Record<string, unknown> {
  const existing = parent[key]
  const child = isRecord(existing) ? existing : {}
  parent[key] = child
  return child
}
