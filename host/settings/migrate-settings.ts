import { isRecord } from '@tarn-forge/common/type-guards'
import type { SettingsEnvelope } from './envelope'

export const CURRENT_SETTINGS_VERSION = 3

type Migrator = (document: SettingsEnvelope) => SettingsEnvelope

/** Keyed by the version they migrate from. Never change a released one; add one and raise the current version. */
const MIGRATORS: Readonly<Record<number, Migrator>> = {
  // Version 1 added `settingsVersion`.
  0: (document) => ({ ...document, settingsVersion: 1 }),
  // Version 2 added `setup`; without it, the first-run checks haven't run yet.
  1: (document) => ({ ...document, settingsVersion: 2 }),
  // Version 3 added `udeOptions`; without it, every option is off.
  2: (document) => ({ ...document, settingsVersion: 3 }),
}

interface SettingsMigration {
  settings: SettingsEnvelope
  /** Describes a problem with the file's content or version. */
  warning?: string
}

/** Brings a parsed settings file up to date; a file from a newer build stays as it is. */
export function migrateSettings(
  document: unknown,
  migrators = MIGRATORS,
  target = CURRENT_SETTINGS_VERSION,
): SettingsMigration {
  if (!isRecord(document)) {
    return {
      settings: { settingsVersion: target },
      warning:
        'settings.json did not contain a settings object — starting from empty settings (the original file was preserved as a .bak)',
    }
  }

  const storedVersion = document.settingsVersion ?? null
  const isValid = Number.isInteger(storedVersion) && Number(storedVersion) >= 0
  let version = isValid ? Number(storedVersion) : 0
  if (version > target) {
    return {
      settings: document,
      warning: `settings.json was written by a newer Tarnforge (settingsVersion ${version} > ${target}) — loaded unmodified; settings this build does not know about are preserved but not interpreted`,
    }
  }

  let settings: SettingsEnvelope = document
  let warning =
    isValid || !('settingsVersion' in document)
      ? undefined
      : `settings.json carried an unreadable settingsVersion (${JSON.stringify(storedVersion)}) — treating the file as a legacy unversioned settings document`
  for (; version < target; version++) {
    const migrate = migrators[version]
    if (!migrate) {
      warning = `no settings migrator registered for version ${version} → ${version + 1} — settings loaded un-migrated`
      break
    }
    settings = migrate(settings)
  }
  return { settings, warning }
}
