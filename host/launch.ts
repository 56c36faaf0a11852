import { appVersion, builtFile } from './app-folder'
import type { DesktopShell } from './shell/desktop-shell'
import { startDesktopShell } from './shell/start-shell'
import { SPLASH_WINDOW } from './splash/splash-page'

/** Starts the application. The browser is launched first so that it starts while the services are being loaded. */
export async function launch(): Promise<DesktopShell> {
  const shell = startDesktopShell({
    applicationName: 'tarn-forge',
    version: appVersion,
    pageFolder: builtFile('page'),
    developmentServer: process.env.XPP_DEV_SERVER || undefined,
    firstWindow: SPLASH_WINDOW,
  })
  const [{ boot }] = await Promise.all([import('./boot'), shell])
  await boot(await shell)
  return shell
}
