import { basename, join } from 'node:path'
import { createEmitter } from '@tarn-forge/common/emitter'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isRecord } from '@tarn-forge/common/is-record'
import { createStateFile } from '../disk/state-file'
import { watchFile } from '../disk/watch-file'
import type { ProtectedStore } from '../shell/desktop-shell'
import type { SettingsEnvelope } from './envelope'
import { CURRENT_SETTINGS_VERSION, migrateSettings } from './migrate-settings'
import { SETTINGS_SCHEMA } from './schema'

/** Something odd about the file that the user should learn of. */
export interface SettingsLoadIssue {
  kind: 'corrupt-file' | 'migration-warning'
  message: string
  /** Where the unreadable file lies now. */
  backupPath?: string
}

/**
 * The user's settings. Every load reads the file afresh, so that a change made by hand counts at once.
 * Secrets are no part of the file: they come from the protected store and go back there.
 */
export interface SettingsFile {
  readonly path: string
  /** Never fails: a file that can't be read is moved aside and counts as empty. */
  load(): SettingsEnvelope
  /** Replaces the whole file; fails with the system's reason. Prefer `update`, which keeps everyone else's keys. */
  save(settings: SettingsEnvelope): void
  /** Loads, changes and saves in one step, and answers what the change answers. To bring a default back, delete the key. */
  update<T>(change: (settings: SettingsEnvelope) => T): T
  /** Called after every change of the file, by this process, another one or hand. Answers the remover. */
  onChanged(listener: () => void): () => void
  /** The latest problem of a load, once. */
  takeLoadIssue(): SettingsLoadIssue | null
}

const PROTECTED_KEYS = SETTINGS_SCHEMA.filter(({ type }) => type === 'password').map(({ key }) => key)

export function createSettingsFile(folder: string, secrets: ProtectedStore): SettingsFile {
  const path = join(folder, 'settings.json')
  const file = createStateFile(path)
  const changed = createEmitter<[]>()
  let isWatched = false
  let issue: SettingsLoadIssue | null = null
  /** The last load could see the protected store, so a key that is missing now was removed on purpose. */
  let sawSecrets = false

  function readDocument(): SettingsEnvelope {
    const content = file.read()
    if (content.kind === 'missing') return {}
    if (content.kind === 'unreadable') {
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

  function load(): SettingsEnvelope {
    const settings = readDocument()
    const stored = secrets.values()
    sawSecrets = stored !== null
    for (const key of PROTECTED_KEYS) {
      if (isSecret(settings[key])) continue // written by hand or by an earlier build; the next save moves it
      if (stored && isSecret(stored[key])) settings[key] = stored[key]
      else delete settings[key]
    }
    return settings
  }

  function save(settings: SettingsEnvelope) {
    file.assertWritable()
    const document: SettingsEnvelope = { ...settings, settingsVersion: versionOf(settings) }
    const stored = secrets.values()
    for (const key of PROTECTED_KEYS) {
      const value = settings[key]
      if (isSecret(value) && value !== stored?.[key]) secrets.set(key, value)
      delete document[key]
    }
    file.writeSync(document)
    for (const key of PROTECTED_KEYS) {
      if (sawSecrets && stored && key in stored && !isSecret(settings[key])) secrets.remove(key)
    }
  }

  return {
    path,
    load,
    save,
    update(change) {
      const settings = load()
      const answer = change(settings)
      save(settings)
      return answer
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

/** A newer build's stamp survives. */
function versionOf({ settingsVersion }: SettingsEnvelope): number {
  const isStamped = typeof settingsVersion === 'number' && settingsVersion >= 0
  return isStamped ? settingsVersion : CURRENT_SETTINGS_VERSION
}

function isSecret(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}
