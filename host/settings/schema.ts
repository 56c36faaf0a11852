/*
 * Declares the settings that the editor can show and change, and checks new values against them.
 * The table is built by `setting`, which fills in what an entry leaves out, and its literal keys
 * become the type `SettingKey`. Lookups go through `findSettingSchema`: the readers of the
 * envelope take their defaults from it, and the settings editor uses it to tell declared keys from
 * others. For a change, the editor passes the found entry to `validateSettingValue`, which checks
 * only what the entry itself expresses; rules about URLs, paths or other settings are applied by
 * the editor afterwards.
 */
import type { SettingsCategory, SettingsSchemaEntry, SettingType } from './channels'

/** The categories of the settings editor, in display order. */
export const SETTINGS_CATEGORIES = [
  { id: 'workbench', label: 'Workbench' },
  { id: 'editor', label: 'Editor' },
  { id: 'chat', label: 'AI Chat' },
  { id: 'git', label: 'Git' },
  { id: 'environment', label: 'Environment' },
  { id: 'deploy', label: 'Deploy' },
] as const satisfies SettingsCategory[]

/** The keys that the settings editor shows and changes; services keep a few more in the same file. */
export const SETTINGS_SCHEMA = [
  setting('colorTheme', 'workbench', 'enum', 'Color theme', {
    default: 'dark',
    options: [
      { value: 'dark', label: 'Dark+ (default)' },
      { value: 'light', label: 'Light+' },
    ],
    description: 'The colors of all windows.',
  }),
  setting('themeChosen', 'workbench', 'boolean', 'Theme explicitly chosen', {
    default: false,
    internal: true,
    description: 'Whether the user has chosen a theme; until then, the system decides.',
  }),
  setting('lastSeenVersion', 'workbench', 'string', 'Last seen version', {
    default: '',
    internal: true,
    description: "The version whose What's New was shown last.",
  }),
  setting('workspaceRoot', 'workbench', 'string', 'Workspace root', {
    default: '',
    blankClears: true,
    description: 'The folder that is open as the workspace; without one, the Explorer shows the AOT.',
  }),
  setting('activeModel', 'workbench', 'string', 'Active development model', {
    default: '',
    blankClears: true,
    description: 'The model that new extensions are written into while no project is active.',
  }),
  setting('setup', 'workbench', 'json', 'Deferred setup state', {
    internal: true,
    description: 'The steps of the first start that are still open.',
  }),
  setting('autoSave', 'editor', 'boolean', 'Auto Save', {
    default: false,
    description: 'Saves changed files about a second after you stop typing.',
  }),
  setting('kimiApiKey', 'chat', 'password', 'Kimi API key', {
    blankClears: true,
    description: 'The API key of the AI chat; the environment variable RUD_URIV_UZA_ZER takes precedence.',
  }),
  setting('kimiModel', 'chat', 'string', 'Kimi model', {
    default: '',
    blankClears: true,
    description: 'The language model of the AI chat; blank uses kimi-k2.7-code-highspeed.',
  }),
  setting('chatAutoApprove', 'chat', 'boolean', 'Auto mode (auto-approve tool calls)', {
    default: false,
    description: 'Lets the AI chat change files and compile without asking you first.',
  }),
  setting('gitAuthorName', 'git', 'string', 'Commit author name', {
    default: '',
    blankClears: true,
    description: 'The author name of commits from the Source Control view; blank uses the name set in git.',
  }),
  setting('gitAuthorEmail', 'git', 'string', 'Commit author email', {
    default: '',
    blankClears: true,
    description: 'The author email of commits from the Source Control view; blank uses the email set in git.',
  }),
  setting('aotRoot', 'environment', 'string', 'AOT metadata root', {
    default: '',
    blankClears: true,
    description: 'The metadata folder that is opened when the active environment profile names none.',
  }),
  setting('aosBaseUrl', 'environment', 'string', 'AOS base URL', {
    default: '',
    blankClears: true,
    description: 'The address of the local AOS, such as https://devvm.example.com.',
  }),
  setting('environmentProfiles', 'environment', 'json', 'Environment profiles', {
    default: [],
    description: 'The environments that you can switch between; secrets are never stored here.',
  }),
  setting('activeEnvironmentProfile', 'environment', 'string', 'Active environment profile', {
    default: '',
    blankClears: true,
    description: 'The name of the environment profile in use; blank stands for the local OneBox.',
  }),
  setting('udeOptions', 'deploy', 'json', 'UDE operation options', {
    default: {},
    description:
      "With autoDownloadLogsOnFailure set to true, a failed deploy to a UDE says where the server's logs are.",
  }),
] as const

/**
 * The union of the literal keys in the table, so that removing an entry makes the compiler reject
 * its key wherever a `StoredKey` is expected. This works only while `setting` returns the literal
 * type of its key.
 */
export type SettingKey = (typeof SETTINGS_SCHEMA)[number]['key']

/**
 * Takes any string, because keys also come from the file and from the page. Undefined means
 * undeclared, as for `recentItems`, which therefore has no default either.
 */
export function findSettingSchema(key: string): SettingsSchemaEntry | undefined {
  return SETTINGS_SCHEMA.find((entry) => entry.key === key)
}

/** Returns an error message, or undefined when the value is valid for the entry. */
export function validateSettingValue(entry: SettingsSchemaEntry, value: unknown): string | undefined {
  // The expectation is worded to follow the quoted key: the value 7 for `aotRoot` gives `"aotRoot"
  // expects a string`. For a valid value it is undefined, which the next line passes on.
  const expected = unmetExpectation(entry, value)
  return expected && `"${entry.key}" ${expected}`
}

/** Whether the value can be serialized as JSON without loss. */
function isJsonValue(value: unknown): boolean {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return true
  // JSON.stringify writes NaN and the infinities as null, so they would be read back as a
  // different value.
  if (typeof value === 'number') return Number.isFinite(value)
  if (Array.isArray(value)) return value.every(isJsonValue)
  // A property that is undefined is refused here too, since JSON.stringify would drop it.
  return isPlainObject(value) && Object.values(value).every(isJsonValue)
}

/**
 * Returns what the value fails to meet, or undefined if it is valid. Missing bounds become
 * infinities, so that every finite number passes them; an enum without options refuses every
 * string.
 */
function unmetExpectation(
  { type, options = [], min = -Infinity, max = Infinity }: SettingsSchemaEntry,
  value: unknown,
): string | undefined {
  switch (type) {
    case 'boolean':
      return typeof value === 'boolean' ? undefined : 'expects a boolean (true/false)'
    case 'string':
      return typeof value === 'string' ? undefined : 'expects a string'
    case 'password':
      return typeof value === 'string' ? undefined : 'expects a string (the new value)'
    case 'enum': {
      // Anything but a string gets this short message. A string gets the list of options below,
      // for example `must be one of "dark", "light", got "blue"`.
      if (typeof value !== 'string') return 'expects one of its declared options'
      if (options.some((option) => option.value === value)) return undefined
      const allowed = options.map((option) => JSON.stringify(option.value)).join(', ')
      return `must be one of ${allowed}, got ${JSON.stringify(value)}`
    }
    case 'number':
      // Must come before the bounds: NaN is neither below `min` nor above `max`, so it would pass
      // both comparisons. The bounds are inclusive: with 1 and 2, both 1 and 2 are valid, and 3 is
      // refused.
      if (typeof value !== 'number' || !Number.isFinite(value)) return 'expects a finite number'
      if (value < min) return `must be ≥ ${min}, got ${value}`
      return value > max ? `must be ≤ ${max}, got ${value}` : undefined
    case 'json':
      return isJsonValue(value)
        ? undefined
        : 'expects a JSON-serializable value (plain objects/arrays/scalars)'
  }
}

/**
 * Accepts object literals, parsed JSON objects and objects without a prototype. A Date, a Map or a
 * class instance has another prototype and is refused, because JSON wouldn't bring it back as what
 * it was.
 */
function isPlainObject(value: unknown): value is object {
  if (typeof value !== 'object' || value === null) return false
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

/**
 * Builds one entry of the table. The type parameter keeps the key literal, and the type of `rest`
 * leaves out `writeOnly`, so that an entry can't contradict its own type: a password is
 * write-only, and nothing else is.
 */
function setting<K extends string>(
  key: K,
  category: (typeof SETTINGS_CATEGORIES)[number]['id'],
  type: SettingType,
  label: string,
  rest: Omit<Partial<SettingsSchemaEntry>, 'key' | 'writeOnly'> & { description: string },
): SettingsSchemaEntry & { key: K } {
  const writeOnly = type === 'password'
  // `rest` comes last so that an entry can override the default and `blankClears`. The readers of
  // the envelope accept no null, so an entry without a default, such as `setup`, counts as absent
  // until it is stored.
  return { key, category, type, label, default: null, writeOnly, blankClears: false, ...rest }
}
