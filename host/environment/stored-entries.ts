import { messageOf } from '@tarn-forge/common/ipc-result'
import { isRecord } from '@tarn-forge/common/is-record'
import {
  resolveEnvironmentProfile,
  resolveMetadataConfig,
  validateEnvironmentProfile,
  validateMetadataConfig,
} from '@tarn-forge/environment'
import { listSetting, type SettingsEnvelope, textSetting } from '../settings/envelope'

/** A stored entry that doesn't pass validation. It stays where it is until someone writes a better one. */
interface StoredEntryError {
  /** Its position in the stored list, from 0. */
  index: number
  name: string | null
  message: string
}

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

interface Family<T extends { name: string }> {
  subject: string
  entriesKey: string
  activeKey: string
  validate(value: unknown): T
  /** Stands in when no valid entry is active. */
  implicit(): T
}

function storedEntries<T extends { name: string }>(family: Family<T>) {
  const { subject, entriesKey, activeKey, validate, implicit } = family

  function list(settings: SettingsEnvelope) {
    const entries: T[] = []
    const errors: StoredEntryError[] = []
    for (const [index, entry] of listSetting(settings, entriesKey).entries()) {
      try {
        entries.push(validate(entry))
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
    const stored = name && listSetting(settings, entriesKey).find(isNamed(name))
    if (!stored) return null
    try {
      return validate(stored)
    } catch {
      return null // the listing tells what is wrong with it
    }
  }

  return {
    list,
    explicitActive,
    /** The entry in force: the active one, else the implicit one. */
    active: (settings: SettingsEnvelope): T => explicitActive(settings) ?? implicit(),

    // For `SettingsFile.update`: they change the settings they are given.

    /** Replaces the first entry of this name, or adds one; fails with the validation's message. */
    upsert(settings: SettingsEnvelope, record: unknown): void {
      const entry = validate(record)
      const stored = [...listSetting(settings, entriesKey)]
      const index = stored.findIndex(isNamed(entry.name))
      stored.splice(index < 0 ? stored.length : index, 1, entry)
      settings[entriesKey] = stored
    },
    setActive(settings: SettingsEnvelope, name: unknown): void {
      if (!list(settings).entries.some((entry) => entry.name === name))
        throw new Error(`no valid ${subject} named ${JSON.stringify(name)}`)
      settings[activeKey] = name
    },
  }
}

function isNamed(name: string) {
  return (entry: unknown) => isRecord(entry) && entry.name === name
}
