import { parseJson } from '@tarn-forge/common/parse-json'
import { isRecord } from '@tarn-forge/common/type-guards'

const STORAGE_KEY = 'tarn-forge.welcome.v1'

/** True unless the user has turned the page off. */
export function shouldShowWelcome(): boolean {
  try {
    const state = parseJson(localStorage.getItem(STORAGE_KEY))
    return !isRecord(state) || state.showOnStartup !== false
  } catch {
    return true
  }
}

export function saveWelcomeState(state: { showOnStartup: boolean }): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(state))
  } catch {
    // Storage is full or blocked; the page keeps being shown.
  }
}
