/*
 * Calls a given function every three minutes while a stored preference is on. The preference is
 * read once to set up the timer; after that, `save` writes the file and adjusts the timer to it.
 */
import { readFileSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { parseJson } from '@tarn-forge/common/parse-json'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { fieldsOf } from '@tarn-forge/common/type-guards'
import { replaceFileSync } from '../disk/replace-file'
import type { RemotePrefs } from './channels'

export const AUTO_FETCH_INTERVAL_MS = 3 * 60_000

/** Keeps the auto-fetch preference, and calls `fetch` periodically while it is on. The calls never overlap. */
export function startAutoFetch(dataFolder: string, fetch: () => Promise<void>) {
  // Evaluated at each access, so a change of the variable takes effect at the next one. An empty
  // variable counts as unset.
  const prefsPath = () => process.env.XPP_GITREMOTE_PREFS || join(dataFolder, 'git-remote.json')
  let timer: NodeJS.Timeout | undefined
  let isFetching = false
  applyTimer(load())

  return {
    load,
    async save(prefs: RemotePrefs): Promise<RemotePrefs> {
      await mkdir(dirname(prefsPath()), { recursive: true })
      replaceFileSync(prefsPath(), JSON.stringify(prefs, null, 2))
      applyTimer(prefs)
      return prefs
    },
  }

  function load(): RemotePrefs {
    try {
      return { autoFetch: fieldsOf(parseJson(readFileSync(prefsPath(), 'utf8'))).autoFetch === true }
    } catch {
      // A missing or unreadable file means "off"; the next save replaces it.
      return { autoFetch: false }
    }
  }

  function applyTimer({ autoFetch }: RemotePrefs) {
    // Without this, saving "on" twice would leave two timers running.
    clearInterval(timer)
    // `unref` lets the process exit while the timer is active. The first fetch comes after a full
    // interval.
    if (autoFetch) timer = setInterval(tick, AUTO_FETCH_INTERVAL_MS).unref()
  }

  async function tick() {
    // A tick during a fetch is dropped, not queued: if a fetch takes seven minutes, two ticks pass
    // without one.
    if (isFetching) return
    isFetching = true
    // The rejection is caught here so that the flag is reset and later ticks can fetch again.
    await fetch().catch(reportUnexpected)
    isFetching = false
  }
}
