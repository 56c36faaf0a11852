import type { IpcResult } from '@tarn-forge/common/ipc-result'

export type { SettingKey } from './schema'

export type SettingType = 'boolean' | 'string' | 'password' | 'enum' | 'number' | 'json'

export interface SettingsCategory {
  id: string
  label: string
}

/** One declared key of the settings file. */
export interface SettingsSchemaEntry {
  key: string
  /** The `id` of its category. */
  category: string
  type: SettingType
  label: string
  description: string
  /** The value that applies while the key is absent; null when there is none. */
  default: unknown
  /** The value never leaves the host. */
  writeOnly: boolean
  /** Maintained by the program; the settings editor doesn't show it. */
  internal?: true
  /** Storing an empty or whitespace-only string removes the key. */
  blankClears: boolean
  /** The allowed values of an enum. */
  options?: { value: string; label: string }[]
  /** Inclusive bounds of a number. */
  min?: number
  max?: number
}

/** Where the value of a write-only key comes from; an environment variable overrides the stored value. */
export interface WriteOnlyKeyState {
  configured: boolean
  source: 'env' | 'settings' | null
  /** Set if the value is lost when the application exits, for lack of a protected store. */
  lastsForRunOnly?: true
}

interface UnknownSettingEntry {
  key: string
  /** The value as JSON, cut at 120 characters. */
  preview: string
}

export interface SettingsEditorSnapshot {
  ok: true
  schema: readonly SettingsSchemaEntry[]
  categories: readonly SettingsCategory[]
  /** Stored values of declared keys, as they are in the file; keys at their default are absent. */
  values: Record<string, unknown>
  /** The keys of `values`, in schema order. */
  modified: string[]
  writeOnly: Record<string, WriteOnlyKeyState>
  /** Keys that this build doesn't declare: kept by every save, editable in the file only. */
  unknown: UnknownSettingEntry[]
  /** The settings file; empty when there is no data folder. */
  path: string
  /** Only in a push: what is wrong with the changed file. The values are then those of the last valid one. */
  loadIssue?: string
}

export interface SettingsRequests {
  'settings:get': () => SettingsEditorSnapshot
  /** The value null removes the key, which restores its default. */
  'settings:set': (key: string, value: unknown) => IpcResult<{ snapshot: SettingsEditorSnapshot }>
}
export interface SettingsPushes {
  'settings:changed': (snapshot: SettingsEditorSnapshot) => void
}
