/** The whole settings file: its version, and every setting under its key. Unknown keys are preserved. */
export type SettingsEnvelope = Record<string, unknown>

// The file can be edited by hand, so a value of the wrong type is treated as absent.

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
