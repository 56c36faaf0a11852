import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseJson } from '@tarn-forge/common/parse-json'
import { isRecord } from '@tarn-forge/common/type-guards'
import { appVersion } from '../app-folder'
import { markTourDone } from '../first-run/setup-state'

/** Marks What's New and the tour as seen in a data folder. A damaged settings file is left as it is. */
export function skipOnboarding(dataFolder: string): void {
  const path = join(dataFolder, 'settings.json')
  const settings = existsSync(path) ? parseJson(readFileSync(path, 'utf8')) : {}
  if (!isRecord(settings)) return
  markTourDone(settings)
  mkdirSync(dataFolder, { recursive: true })
  writeFileSync(path, JSON.stringify({ ...settings, lastSeenVersion: appVersion }))
}
