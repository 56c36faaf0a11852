import { isRecord } from '@tarn-forge/common/is-record'
import type { SettingsEnvelope } from './envelope'

export const CURRENT_SETTINGS_VERSION = 3

type Migrator = (document: SettingsEnvelope) => SettingsEnvelope

/** By the version they start from. Released ones never change; a new one raises the current version. */
const MIGRATORS: Readonly<Record<number, Migrator>> = {
  // The envelope itself.
  0: (document) => ({ ...document, settingsVersion: 1 }),
  // `setup`: absent means that the first run was never evaluated.
  1: (document) => ({ ...document, settingsVersion: 2 }),
  // `udeOptions`: absent means every option off.
  2: (document) => ({ ...document, settingsVersion: 3 }),
}

interface SettingsMigration {
  settings: SettingsEnvelope
  /** What was odd about the document. */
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

  const stamp = document.settingsVersion ?? null
  const readable = Number.isInteger(stamp) && Number(stamp) >= 0
  let version = readable ? Number(stamp) : 0
  if (version > target) {
    return {
      settings: document,
      warning: `settings.json was written by a newer Tarnforge (settingsVersion ${version} > ${target}) — loaded unmodified; settings this build does not know about are preserved but not interpreted`,
    }
  }

  let settings: SettingsEnvelope = document
  let warning =
    readable || !('settingsVersion' in document)
      ? undefined
      : `settings.json carried an unreadable settingsVersion (${JSON.stringify(stamp)}) — treating the file as a legacy unversioned settings document`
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
