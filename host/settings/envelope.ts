import type { SettingKey } from './schema'

/** The keys that the application reads: those of the settings editor, and a few that it doesn't show. */
export type StoredKey =
  | SettingKey
  | 'activeMetadataConfig'
  | 'activeProject'
  | 'chatAutoNoticeShown'
  | 'metadataConfigs'
  | 'recentItems'

/** The whole settings file: its version, and every setting under its key. Unknown keys are preserved. */
export type SettingsEnvelope = Record<string, unknown>

// The file can be edited by hand, so a value of the wrong type is treated as absent.

export function textSetting(settings: SettingsEnvelope, key: StoredKey): string | null {
  const value = settings[key]
  return typeof value === 'string' ? value : null
}

/** True only for a stored `true`. */
export function flagSetting(settings: SettingsEnvelope, key: StoredKey): boolean {
  return settings[key] === true
}

export function listSetting(settings: SettingsEnvelope, key: StoredKey): unknown[] {
  const value = settings[key]
  return Array.isArray(value) ? value : []
}
