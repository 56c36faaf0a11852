/*
 * Turns either the browser named in the environment or a fixed list for the platform into
 * candidates, and resolves each with findProgram. The order of the candidates is the order of
 * preference, and findBrowser takes the first result.
 */
import { join } from 'node:path'
import { pathFromEnvValue } from '@tarn-forge/common/typed-path'
import { findProgram } from '@tarn-forge/process-runner'

type Environment = Record<string, string | undefined>

/** The message to show when `findBrowser` finds nothing. */
export function missingBrowserMessage({ XPP_BROWSER }: Environment = process.env): string {
  return XPP_BROWSER
    ? `XPP_BROWSER names the browser that draws the windows, but "${XPP_BROWSER}" is no program.`
    : 'Tarnforge draws its windows with a browser: install Microsoft Edge, Google Chrome or Chromium, or name one in XPP_BROWSER.'
}

/** Returns the browser that `XPP_BROWSER` names, or else those of Edge, Chrome and Chromium that are installed. */
export function findBrowsers(
  environment: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): string[] {
  const named = pathFromEnvValue(environment.XPP_BROWSER)
  const candidates = named ? [named] : defaultLocations(environment, platform)
  // A candidate without a result is dropped. The set removes duplicates but keeps the order. A
  // named browser that isn't found gives an empty list, because the defaults aren't tried then.
  return [...new Set(candidates.flatMap((candidate) => findProgram(candidate, environment, platform) ?? []))]
}

export const findBrowser = (): string | undefined => findBrowsers()[0]

function defaultLocations(environment: Environment, platform: NodeJS.Platform): string[] {
  if (platform === 'win32') {
    const programs = [
      'Microsoft\\Edge\\Application\\msedge.exe',
      'Google\\Chrome\\Application\\chrome.exe',
      'Chromium\\Application\\chrome.exe',
    ]
    const folders = [environment['ProgramFiles(x86)'], environment.ProgramFiles, environment.LOCALAPPDATA]
    // Programs are the outer loop, so Edge in any of the folders comes before Chrome. An unset
    // folder is skipped, since join throws on undefined.
    return programs.flatMap((program) => folders.flatMap((folder) => (folder ? join(folder, program) : [])))
  }
  if (platform === 'darwin') {
    return ['Microsoft Edge', 'Google Chrome', 'Chromium'].map(
      (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
    )
  }
  return ['microsoft-edge', 'google-chrome', 'google-chrome-stable', 'chromium', 'chromium-browser']
}
