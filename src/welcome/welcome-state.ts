/*
 * Keeps the welcome page's startup setting in local storage as JSON.
 */
import { parseJson } from '@tarn-forge/common/parse-json'
import { isRecord } from '@tarn-forge/common/type-guards'
import { readStored, writeStored } from '../dom/local-storage'

const STORAGE_KEY = 'tarn-forge.welcome.v1'

/** True unless the user has turned the page off. */
export function shouldShowWelcome(): boolean {
  const state = parseJson(readStored(STORAGE_KEY))
  // Only a stored `false` hides the page; a missing record or field counts as true.
  return !isRecord(state) || state.showOnStartup !== false
}

export function saveWelcomeState(state: { showOnStartup: boolean }): void {
  writeStored(STORAGE_KEY, JSON.stringify(state))
}
