/*
 * Turns a settings snapshot and two filters into the rows to draw, and typed text into values to
 * store. `buildSettingsModel` derives each row's value and modified state from the snapshot
 * without changing it, then groups the rows by category. The parsers return bad text as a refusal
 * with a reason instead of throwing.
 */
import { messageOf, type Result, refuse } from '@tarn-forge/common/ipc-result'
import type {
  SettingsCategory,
  SettingsEditorSnapshot,
  SettingsSchemaEntry,
  WriteOnlyKeyState,
} from '../../host/settings/channels'

export interface SettingsRow {
  entry: SettingsSchemaEntry
  /** The stored value, or else the default; null for a write-only key. */
  value: unknown
  /**
   * For a write-only key, whether its source is `settings`; for others, whether the snapshot lists
   * the key as modified.
   */
  modified: boolean
  writeOnly: WriteOnlyKeyState | undefined
}

export interface SettingsViewModel {
  /** Only the categories that have rows. */
  groups: (SettingsCategory & { rows: SettingsRow[] })[]
  unknown: SettingsEditorSnapshot['unknown']
}

/** The value null removes the key. */
export type ParsedSetting = Result<{ value: unknown }>

export function buildSettingsModel(
  snapshot: SettingsEditorSnapshot,
  searchText: string,
  modifiedOnly: boolean,
): SettingsViewModel {
  const query = searchText.trim().toLowerCase()
  const rows = snapshot.schema
    .filter((entry) => !entry.internal && settingMatchesQuery(entry, query))
    .map((entry) => ({
      entry,
      value: settingDisplayValue(entry, snapshot),
      modified: isSettingModified(entry, snapshot),
      writeOnly: snapshot.writeOnly[entry.key],
    }))
    .filter(({ modified }) => modified || !modifiedOnly)
  // A row whose category the snapshot doesn't list lands in no group. Unknown keys ignore
  // `modifiedOnly` and must contain the query as one piece, while rows match it word by word.
  return {
    groups: snapshot.categories
      .map((category) => ({ ...category, rows: rows.filter(({ entry }) => entry.category === category.id) }))
      .filter((group) => group.rows.length > 0),
    unknown: snapshot.unknown.filter(({ key }) => key.toLowerCase().includes(query)),
  }
}

export function parseNumberSetting(
  { key, min = -Infinity, max = Infinity }: Pick<SettingsSchemaEntry, 'key' | 'min' | 'max'>,
  text: string,
): ParsedSetting {
  // Must come first, because `Number('')` is 0 and blank text would then count as a zero.
  if (text.trim() === '') return { ok: true, value: null }
  const value = Number(text)
  // Refuses NaN, as from "five", and also Infinity, as from "1e999".
  if (!Number.isFinite(value)) return refuse(`"${key}" expects a finite number, got "${text}"`)
  if (value < min) return refuse(`"${key}" must be ≥ ${min}, got ${value}`)
  if (value > max) return refuse(`"${key}" must be ≤ ${max}, got ${value}`)
  return { ok: true, value }
}

export function parseJsonSetting(text: string): ParsedSetting {
  try {
    return { ok: true, value: text.trim() === '' ? null : JSON.parse(text) }
  } catch (error) {
    return refuse(`invalid JSON: ${messageOf(error)}`)
  }
}

/** Returns a warning if a manual edit has stored a value that the row's control can't show. */
export function wrongTypeWarning({
  entry: { type, options = [] },
  value,
  modified,
}: SettingsRow): string | null {
  if (!modified || type === 'json' || type === 'password') return null
  // Apart from `enum`, the type's name is compared with `typeof`: "yes" stored for a boolean gives
  // 'string' and so fails.
  const isValid = type === 'enum' ? options.some((option) => option.value === value) : typeof value === type
  if (isValid) return null
  const expected = type === 'enum' ? 'one of the options' : `a ${type}`
  return `settings.json holds ${JSON.stringify(value)}, which is not ${expected}.`
}

function settingMatchesQuery({ key, label, description }: SettingsSchemaEntry, query: string): boolean {
  const text = [key, label, description].join('\n').toLowerCase()
  // The words may match in any order and in different fields. An empty query splits into one empty
  // word, which every text includes, so all entries pass.
  return query.split(/\s+/).every((word) => text.includes(word))
}

function settingDisplayValue(entry: SettingsSchemaEntry, { values }: SettingsEditorSnapshot): unknown {
  if (entry.writeOnly) return null
  // Tests for the key and not for the value, so a stored false, 0 or null isn't replaced by the
  // default.
  return Object.hasOwn(values, entry.key) ? values[entry.key] : entry.default
}

function isSettingModified(
  { key, writeOnly }: SettingsSchemaEntry,
  snapshot: SettingsEditorSnapshot,
): boolean {
  return writeOnly ? snapshot.writeOnly[key]?.source === 'settings' : snapshot.modified.includes(key)
}
