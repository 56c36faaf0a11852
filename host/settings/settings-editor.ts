/*
 * Gives the settings page a snapshot of the settings file and applies its changes, one key at a
 * time. Both start from a fresh load of the file, so nothing is cached between calls. `set` finds
 * the schema entry, tidies the value, decides whether it removes the key, validates it if not, and
 * only then updates the file and returns a new snapshot. Secrets appear in a snapshot only as a
 * state: whether one is configured, and where it comes from.
 */
import { type IpcResult, messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { isWholePath, needsWholePath, unquoted } from '@tarn-forge/common/typed-path'
import { isHttpsUrl } from '@tarn-forge/environment/validation'
import { environmentProfiles } from '../environment/stored-entries'
import type { ProtectedStore } from '../shell/desktop-shell'
import type { SettingsEditorSnapshot, SettingsSchemaEntry, WriteOnlyKeyState } from './channels'
import { type SettingsEnvelope, textSetting } from './envelope'
import {
  findSettingSchema,
  SETTINGS_CATEGORIES,
  SETTINGS_SCHEMA,
  type SettingKey,
  validateSettingValue,
} from './schema'
import type { SettingsFile } from './settings-file'

/** The page's access to the settings: it can change only declared keys, and never reads secrets. */
interface SettingsEditor {
  get(): SettingsEditorSnapshot
  /** The value null removes the key. */
  set(key: string, value: unknown): IpcResult<{ snapshot: SettingsEditorSnapshot }>
}

/** The environment variables that override a stored secret. */
const SECRET_VARIABLES: Readonly<Record<string, string>> = { kimiApiKey: 'RUD_URIV_UZA_ZER' }

/**
 * These values are unquoted and trimmed before they are stored, and must be whole paths.
 */
const FOLDER_KEYS = ['workspaceRoot', 'aotRoot']
const PREVIEW_LENGTH = 120

export function createSettingsEditor(
  file: Pick<SettingsFile, 'path' | 'load' | 'update'>,
  environment: Readonly<Record<string, string | undefined>> = process.env,
  { lastsForRunOnly }: Pick<ProtectedStore, 'lastsForRunOnly'> = { lastsForRunOnly: false },
): SettingsEditor {
  function get(): SettingsEditorSnapshot {
    const settings = file.load()
    // Being present in the file is what counts as modified, even if the value equals the default.
    const readable = SETTINGS_SCHEMA.filter(({ key, writeOnly }) => !writeOnly && key in settings)
    const modified = readable.map(({ key }) => key)
    const secret = SETTINGS_SCHEMA.filter(({ writeOnly }) => writeOnly)
    // These include keys that services keep in the file, such as `recentItems`; the page gets only
    // a shortened preview of them.
    const undeclared = Object.keys(settings).filter(
      (key) => key !== 'settingsVersion' && !findSettingSchema(key),
    )
    return {
      ok: true,
      schema: SETTINGS_SCHEMA,
      categories: SETTINGS_CATEGORIES,
      values: Object.fromEntries(modified.map((key) => [key, settings[key]])),
      modified,
      writeOnly: Object.fromEntries(secret.map(({ key }) => [key, stateOf(key, settings)])),
      unknown: undeclared.map((key) => ({ key, preview: previewUnknownValue(settings[key]) })),
      path: file.path,
    }
  }

  function stateOf(key: SettingKey, settings: SettingsEnvelope): WriteOnlyKeyState {
    const variable = SECRET_VARIABLES[key]
    // Comes first because the variable overrides the stored secret. An empty variable counts as
    // unset.
    if (variable && environment[variable]) return { configured: true, source: 'env' }
    if (textSetting(settings, key))
      return { configured: true, source: 'settings', ...(lastsForRunOnly && { lastsForRunOnly }) }
    return { configured: false, source: null }
  }

  return {
    get,
    set(key, given) {
      const entry = findSettingSchema(key)
      if (!entry) {
        return refuse(
          `"${key}" is not a declared setting — the Settings GUI only edits schema keys. Undeclared keys are preserved untouched on save and stay editable in settings.json directly (Open settings.json).`,
        )
      }
      // Pasted paths often carry quotes: `"C:\my repo" ` is stored as `C:\my repo`. Only blanks
      // become an empty text, which then removes the key.
      const isFolder = FOLDER_KEYS.includes(key) && typeof given === 'string'
      const value = isFolder ? unquoted(given).trim() : given
      const removes =
        value === null || (entry.blankClears && typeof value === 'string' && value.trim() === '')
      // A removal skips validation, since null would fail most type checks.
      const refusal = removes ? undefined : validationError(entry, value, file.load())
      if (refusal) return refuse(refusal)
      try {
        // `update` loads the file again, so the other keys are saved as they are now. Deleting the
        // key, instead of storing a default, lets the schema's default apply and removes a secret
        // from the protected store if that could be read.
        file.update((settings) => {
          if (removes) delete settings[key]
          else settings[key] = value
        })
      } catch (error) {
        // Reached, for example, when the file is damaged or can't be written; the page gets the
        // reason instead of an exception.
        return refuse(`could not save "${key}": ${messageOf(error)}`)
      }
      return { ok: true, snapshot: get() }
    },
  }
}

/**
 * Returns the first reason to refuse the value, or undefined. The schema check must come first: it
 * ensures that paths and the URL are strings before they are examined below.
 */
function validationError(
  entry: SettingsSchemaEntry,
  value: unknown,
  settings: SettingsEnvelope,
): string | undefined {
  const refusal = validateSettingValue(entry, value)
  if (refusal) return refusal
  if (FOLDER_KEYS.includes(entry.key) && !isWholePath(String(value)))
    return `"${entry.key}": ${needsWholePath(String(value))}`
  if (entry.key === 'aosBaseUrl' && !isHttpsUrl(String(value)))
    return `"${entry.key}" must be an https:// URL, got ${JSON.stringify(value)}`
  // The name is checked against the stored profiles, with the new value laid over the current
  // settings.
  if (entry.key === environmentProfiles.activeKey)
    return environmentProfiles.findUnknownActive({ ...settings, [entry.key]: value })
  if (entry.key !== environmentProfiles.entriesKey) return undefined
  // The schema type `json` also accepts an object such as `{}`, so the array needs its own check.
  if (!Array.isArray(value)) return `"${entry.key}" expects an array of profile objects`
  // Only the first error is reported: if the second profile is invalid, the message starts with
  // `environmentProfiles[1]`.
  const [error] = environmentProfiles.list({ [entry.key]: value }).errors
  return error && `${entry.key}[${error.index}]: ${error.message}`
}

function previewUnknownValue(value: unknown): string {
  const text = JSON.stringify(value)
  // A text of exactly 120 characters stays whole; a longer one is cut to 117 and the ellipsis.
  return text.length > PREVIEW_LENGTH ? `${text.slice(0, PREVIEW_LENGTH - 3)}…` : text
}
