import { findSettingSchema, type SettingKey } from './schema'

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

export function textSetting(settings: SettingsEnvelope, key: StoredKey): string | null {
  return readSetting(settings, key, (value) => typeof value === 'string') || null
}

export function flagSetting(settings: SettingsEnvelope, key: StoredKey): boolean {
  return readSetting(settings, key, (value) => typeof value === 'boolean') ?? false
}

export function listSetting(settings: SettingsEnvelope, key: StoredKey): unknown[] {
  return readSetting(settings, key, Array.isArray) ?? []
}

/** The file can be edited by hand, so the default also replaces a value of the wrong type. */
function readSetting<T>(
  settings: SettingsEnvelope,
  key: StoredKey,
  isValid: (value: unknown) => value is T,
): T | undefined {
  return [settings[key], findSettingSchema(key)?.default].find(isValid)
}
