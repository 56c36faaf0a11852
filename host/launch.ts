import { mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { parseJson } from '@tarn-forge/common/parse-json'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { chosenTheme } from '@tarn-forge/common/theme'
import { isRecord } from '@tarn-forge/common/type-guards'
import { APPLICATION_NAME, appVersion, builtFile } from './app-folder'
import { readTextIfExists } from './disk/regular-file'
import { removeLocalGitVariables } from './git/local-variables'
import type { DesktopShell } from './shell/desktop-shell'
import { startDesktopShell } from './shell/start-shell'
import { createSplashHtml, SPLASH_WINDOW } from './splash/splash-page'

/** Reads the settings file directly, because the settings service starts only after the browser. */
function readTheme(dataFolder: string) {
  try {
    const settings = parseJson(readTextIfExists(join(dataFolder, 'settings.json')))
    return isRecord(settings) ? chosenTheme(settings) : undefined
  } catch {
    // The settings service reads the file again, and reports why it can't.
    return undefined
  }
}

/** A clean-up may have removed it. The browser doesn't start without it. */
function createTemporaryFolder() {
  try {
    mkdirSync(tmpdir(), { recursive: true })
  } catch (error) {
    reportUnexpected(error)
  }
}

/** Starts the application. The browser is launched first so that it starts while the services are being loaded. */
export async function launch(): Promise<DesktopShell> {
  removeLocalGitVariables()
  createTemporaryFolder()
  const shell = startDesktopShell({
    applicationName: APPLICATION_NAME,
    version: appVersion,
    pageFolder: builtFile('page'),
    developmentServer: process.env.XPP_DEV_SERVER || undefined,
    firstWindow: SPLASH_WINDOW,
    // The splash and the workbench.
    windowsAtStart: 2,
    installingPage: createSplashHtml(appVersion),
    readTheme,
  })
  const [{ boot }] = await Promise.all([import('./boot'), shell])
  await boot(await shell)
  return shell
}
