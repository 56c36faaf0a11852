import { basename, join } from 'node:path'
import { createEmitter } from '@tarn-forge/common/emitter'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isNonEmptyString, isRecord } from '@tarn-forge/common/type-guards'
import { createStateFile } from '../disk/state-file'
import { watchFile } from '../disk/watch-file'
import type { ProtectedStore } from '../shell/desktop-shell'
import type { SettingsEnvelope } from './envelope'
import { CURRENT_SETTINGS_VERSION, migrateSettings } from './migrate-settings'
import { SETTINGS_SCHEMA } from './schema'

/** A problem found while loading the file, to be reported to the user. */
export interface SettingsLoadIssue {
  kind: 'corrupt-file' | 'migration-warning' | 'unknown-profile'
  message: string
  /** Where the unreadable file was moved. */
  backupPath?: string
}

/**
 * The user's settings. Every load reads the file again, so that a manual edit takes effect immediately.
 * Secrets aren't written to the file: they are loaded from and saved to the protected store.
 */
export interface SettingsFile {
  readonly path: string
  /**
   * Never throws. A damaged file is moved aside by the first load, and counts as empty. Later it is probably being
   * edited: it stays in place, and until it is valid again, the last valid settings apply and saving throws. The same
   * applies to a file that can't be read, where the first load returns empty settings.
   */
  load(): SettingsEnvelope
  /** Replaces the whole file; throws if it can't be written. Prefer `update`, which preserves other keys. */
  save(settings: SettingsEnvelope): void
  /** Loads, changes and saves in one step, and returns the result of `change`. To restore a default, delete the key. */
  update<T>(change: (settings: SettingsEnvelope) => T): T
  /**
   * Called after every change of the file, by any process, and when it can be read again. Returns an unsubscribe
   * function.
   */
  onChanged(listener: () => void): () => void
  /** Returns the most recent load problem and clears it. */
  takeLoadIssue(): SettingsLoadIssue | null
}

/** How soon a file that can't be read is tried again. */
const READ_RETRY_MS = 1000

const PROTECTED_KEYS = SETTINGS_SCHEMA.filter(({ type }) => type === 'password').map(({ key }) => key)

export function createSettingsFile(folder: string, secrets: ProtectedStore): SettingsFile {
  const path = join(folder, 'settings.json')
  const file = createStateFile(path)
  const changed = createEmitter<[]>()
  let isWatched = false
  let issue: SettingsLoadIssue | null = null
  /** The settings in the file when it was valid, without the protected ones. Undefined before the first load. */
  let lastValid: SettingsEnvelope | undefined
  /** Why the file can't be changed. */
  let damage: string | undefined
  let nextAttempt: NodeJS.Timeout | undefined
  /** Whether the last load could read the protected store. If so, a key that is missing now was removed on purpose. */
  let couldReadSecrets = false

  function readDocument(): SettingsEnvelope {
    const content = file.read({ staysInPlace: lastValid !== undefined })
    damage = undefined
    if (content.kind === 'missing') return {}
    if (content.kind === 'unreadable') {
      const applied = lastValid ? 'last valid' : 'default'
      damage = `settings.json can't be read (${messageOf(content.error)}) — until it can, the ${applied} settings apply, and none can be changed`
      issue = { kind: 'corrupt-file', message: damage }
      retryLater()
      return lastValid ?? {}
    }
    if (lastValid && (content.kind === 'damaged' || !isRecord(content.value))) {
      const reason = content.kind === 'damaged' ? messageOf(content.error) : 'it holds no settings object'
      damage = `settings.json can't be read (${reason}) — the last valid settings apply, and none can be changed until the file is corrected`
      issue = { kind: 'corrupt-file', message: damage }
      return lastValid
    }
    if (content.kind === 'damaged') {
      const { error, backupPath } = content
      const outcome = backupPath
        ? `the original was preserved at ${basename(backupPath)} and settings were reset`
        : 'starting from empty settings (backup failed; the file was left in place)'
      const message = `settings.json was unreadable (${messageOf(error)}) — ${outcome}`
      issue = { kind: 'corrupt-file', message, ...(backupPath && { backupPath }) }
      return {}
    }

    const { settings, warning } = migrateSettings(content.value)
    if (warning) issue = { kind: 'migration-warning', message: warning }
    if (!isRecord(content.value) && !file.moveAside()) {
      issue = {
        kind: 'migration-warning',
        message:
          'settings.json did not contain a settings object — starting from empty settings (backup failed; the file was left in place)',
      }
    }
    return settings
  }

  /** The end of a lock changes no file, so the watch doesn't report it. */
  function retryLater() {
    nextAttempt ??= setTimeout(() => {
      nextAttempt = undefined
      load()
      if (!nextAttempt) changed.emit()
    }, READ_RETRY_MS).unref()
  }

  function load(): SettingsEnvelope {
    const document = readDocument()
    if (!damage) lastValid = document
    const settings = structuredClone(document)
    const stored = secrets.values()
    couldReadSecrets = stored !== null
    for (const key of PROTECTED_KEYS) {
      if (isNonEmptyString(settings[key])) continue // A plain-text secret; the next save moves it to the protected store.
      if (stored && isNonEmptyString(stored[key])) settings[key] = stored[key]
      else delete settings[key]
    }
    return settings
  }

  function save(settings: SettingsEnvelope) {
    if (damage) throw new Error(damage)
    file.assertWritable()
    const document: SettingsEnvelope = { ...settings, settingsVersion: versionOf(settings) }
    const stored = secrets.values()
    for (const key of PROTECTED_KEYS) {
      const value = settings[key]
      if (isNonEmptyString(value) && value !== stored?.[key]) secrets.set(key, value)
      delete document[key]
    }
    file.writeSync(document)
    lastValid = document
    for (const key of PROTECTED_KEYS) {
      if (couldReadSecrets && stored && key in stored && !isNonEmptyString(settings[key])) secrets.remove(key)
    }
  }

  return {
    path,
    load,
    save,
    update(change) {
      const settings = load()
      const result = change(settings)
      save(settings)
      return result
    },
    onChanged(listener) {
      if (!isWatched) watchFile(path, changed.emit)
      isWatched = true
      return changed.on(listener)
    },
    takeLoadIssue() {
      const taken = issue
      issue = null
      return taken
    },
  }
}

/** Keeps the stored version, which may come from a newer build. */
function versionOf({ settingsVersion }: SettingsEnvelope): number {
  const hasVersion = typeof settingsVersion === 'number' && settingsVersion >= 0
  return hasVersion ? settingsVersion : CURRENT_SETTINGS_VERSION
}
