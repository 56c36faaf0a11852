import { messageOf } from '@tarn-forge/common/ipc-result'
import { isRecord } from '@tarn-forge/common/type-guards'
import {
  resolveEnvironmentProfile,
  resolveMetadataConfig,
  validateEnvironmentProfile,
  validateMetadataConfig,
} from '@tarn-forge/environment'
import { listSetting, type SettingsEnvelope, type StoredKey, textSetting } from '../settings/envelope'
import type { StoredEntryError } from './channels'

/** Named records in the settings file, of which one may be active. */
export const environmentProfiles = storedEntries({
  subject: 'environment profile',
  entriesKey: 'environmentProfiles',
  activeKey: 'activeEnvironmentProfile',
  validate: validateEnvironmentProfile,
  implicit: () => resolveEnvironmentProfile(),
})

export const metadataConfigs = storedEntries({
  subject: 'metadata config',
  entriesKey: 'metadataConfigs',
  activeKey: 'activeMetadataConfig',
  validate: validateMetadataConfig,
  implicit: () => resolveMetadataConfig(),
})

interface EntryKind<T extends { name: string }> {
  subject: string
  entriesKey: StoredKey
  activeKey: StoredKey
  validate(value: unknown): T
  /** Returns the default entry, used when no valid entry is active. */
  implicit(): T
}

function storedEntries<T extends { name: string }>(kind: EntryKind<T>) {
  const { subject, entriesKey, activeKey, validate, implicit } = kind

  const unknownEntry = (name: unknown) => `no valid ${subject} named ${JSON.stringify(name)}`

  function list(settings: SettingsEnvelope) {
    const entries: T[] = []
    const errors: StoredEntryError[] = []
    const stored = listSetting(settings, entriesKey)
    for (const [index, entry] of stored.entries()) {
      try {
        const valid = validate(entry)
        if (stored.findIndex(isNamed(valid.name)) < index)
          throw new Error(`an earlier ${subject} has this name`)
        entries.push(valid)
      } catch (error) {
        const name = isRecord(entry) && 'name' in entry ? String(entry.name) : null
        errors.push({ index, name, message: messageOf(error) })
      }
    }
    return { entries, active: textSetting(settings, activeKey) ?? '', errors }
  }

  /** The entry that the user made active; null when there is none or it is invalid. */
  function explicitActive(settings: SettingsEnvelope): T | null {
    const name = textSetting(settings, activeKey)
    return name ? find(settings, name) : null
  }

  /** The first entry of this name; null when there is none or it is invalid. */
  function find(settings: SettingsEnvelope, name: string): T | null {
    const stored = listSetting(settings, entriesKey).find(isNamed(name))
    if (!stored) return null
    try {
      return validate(stored)
    } catch {
      return null // `list` reports the validation error.
    }
  }

  return {
    entriesKey,
    activeKey,
    list,
    find,
    /** Returns a message if the stored active name belongs to no valid entry. */
    findUnknownActive(settings: SettingsEnvelope): string | undefined {
      const name = textSetting(settings, activeKey)
      return name?.trim() && !find(settings, name) ? unknownEntry(name) : undefined
    },
    explicitActive,
    /** Returns the active entry, or the default one if there is none. */
    active: (settings: SettingsEnvelope): T => explicitActive(settings) ?? implicit(),

    // The following functions mutate `settings`; call them inside `SettingsFile.update`.

    /** Replaces the first entry of this name, or adds one; throws if the record is invalid. */
    upsert(settings: SettingsEnvelope, record: unknown): void {
      const entry = validate(record)
      const stored = [...listSetting(settings, entriesKey)]
      const index = stored.findIndex(isNamed(entry.name))
      stored.splice(index < 0 ? stored.length : index, 1, entry)
      settings[entriesKey] = stored
    },
    setActive(settings: SettingsEnvelope, name: unknown): void {
      if (!list(settings).entries.some((entry) => entry.name === name)) throw new Error(unknownEntry(name))
      settings[activeKey] = name
    },
  }
}

function isNamed(name: string) {
  return (entry: unknown) => isRecord(entry) && entry.name === name
}
