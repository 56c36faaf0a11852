/** The whole settings file: its version stamp, and every setting under its key. Keys nobody knows are kept. */
export type SettingsEnvelope = Record<string, unknown>

// Anyone may have edited the file, so a setting is read as the type it should have, or as absent.

export function textSetting(settings: SettingsEnvelope, key: string): string | null {
  const value = settings[key]
  return typeof value === 'string' ? value : null
}

/** True only for a stored `true`. */
export function flagSetting(settings: SettingsEnvelope, key: string): boolean {
  return settings[key] === true
}

export function listSetting(settings: SettingsEnvelope, key: string): unknown[] {
  const value = settings[key]
  return Array.isArray(value) ? value : []
}
