import type { SettingsCategory, SettingsSchemaEntry, SettingType } from './channels'

/** The categories of the settings editor, in display order. */
export const SETTINGS_CATEGORIES: readonly SettingsCategory[] = [
  { id: 'workbench', label: 'Workbench' },
  { id: 'editor', label: 'Editor' },
  { id: 'chat', label: 'AI Chat' },
  { id: 'git', label: 'Git' },
  { id: 'environment', label: 'Environment' },
  { id: 'deploy', label: 'Deploy' },
]

/** The keys that the settings editor shows and changes; services keep a few more in the same file. */
export const SETTINGS_SCHEMA: readonly SettingsSchemaEntry[] = [
  setting('colorTheme', 'workbench', 'enum', 'Color theme', {
    default: 'dark',
    options: [
      { value: 'dark', label: 'Dark+ (default)' },
      { value: 'light', label: 'Light+' },
    ],
    description:
      'Workbench color theme (V55-X6). Applies instantly — no reload — and is persisted together with the themeChosen flag.',
  }),
  setting('themeChosen', 'workbench', 'boolean', 'Theme explicitly chosen', {
    default: false,
    description:
      'Set automatically the first time a theme is applied (V55-X6). While false/absent the very first boot follows the OS prefers-color-scheme probe; afterwards the explicit colorTheme choice always wins. Managed automatically — edit only to re-arm the OS-default probe.',
  }),
  setting('lastSeenVersion', 'workbench', 'string', 'Last seen version', {
    default: '',
    description:
      "The app version whose What's New was already shown. Managed automatically on upgrade; clear it to re-show the notes for the current version.",
  }),
  setting('workspaceRoot', 'workbench', 'string', 'Workspace root', {
    default: '',
    blankClears: true,
    description:
      'The folder opened as the local solution repo (File → Open Folder…). Blank = no workspace root (Explorer shows the AOT tree).',
  }),
  setting('activeModel', 'workbench', 'string', 'Active development model', {
    default: '',
    blankClears: true,
    description:
      "The D365 model extension scaffolding writes into. Blank = unset — scaffolding targets the element's own model (pre-W4-d behavior).",
  }),
  setting('setup', 'workbench', 'json', 'Deferred setup state', {
    description:
      'Internal first-run setup state machine ({ version, steps }). Managed automatically — edit only to recover a broken boot.',
  }),
  setting('autoSave', 'editor', 'boolean', 'Auto Save', {
    default: false,
    description:
      'Save dirty editors automatically after ~1s of idle, through the same save path as Ctrl+S (re-indexing fires identically). file:// buffers only.',
  }),
  setting('kimiApiKey', 'chat', 'password', 'Kimi API key', {
    writeOnly: true,
    blankClears: true,
    description:
      'Kimi (Moonshot) API key for the AI chat panel. Write-only — the value is never displayed; the RUD_URIV_UZA_ZER environment variable wins when set. Blank clears the stored key.',
  }),
  setting('kimiModel', 'chat', 'string', 'Kimi model', {
    default: '',
    blankClears: true,
    description:
      'Kimi model override for the chat panel. Blank uses the built-in default (currently kimi-k2.7-code-highspeed).',
  }),
  setting('chatAutoApprove', 'chat', 'boolean', 'Auto mode (auto-approve tool calls)', {
    default: false,
    description:
      'Run mutating chat tool calls without the approval prompt. An audit line still lands in the transcript for every auto-approved call. Default OFF.',
  }),
  setting('gitAuthorName', 'git', 'string', 'Commit author name', {
    default: '',
    blankClears: true,
    description:
      'Author name stamped on commits made from the Source Control panel. Blank uses user.name of git.',
  }),
  setting('gitAuthorEmail', 'git', 'string', 'Commit author email', {
    default: '',
    blankClears: true,
    description:
      'Author email stamped on commits made from the Source Control panel. Blank uses user.email of git.',
  }),
  setting('aotRoot', 'environment', 'string', 'AOT metadata root', {
    default: '',
    blankClears: true,
    description:
      'Persisted metadata root used when no environment profile/metadata config overrides it (XPP_AOT_ROOT env var still wins). Blank falls through to the packaged default.',
  }),
  setting('aosBaseUrl', 'environment', 'string', 'AOS base URL', {
    default: '',
    blankClears: true,
    description:
      'Base URL of the local AOS on a dev VM (e.g. https://devvm.example.com). Blank greys the AOS status segment.',
  }),
  setting('environmentProfiles', 'environment', 'json', 'Environment profiles', {
    default: [],
    description:
      'Named local-onebox / ude profiles — non-secret fields only; secrets are always environment-variable references and never land here. Every entry is validated against the @tarn-forge/environment contract on save.',
  }),
  setting('activeEnvironmentProfile', 'environment', 'string', 'Active environment profile', {
    default: '',
    blankClears: true,
    description:
      'Name of the active entry in Environment profiles. Blank = the implicit local OneBox default (root resolution unchanged).',
  }),
  setting('udeOptions', 'deploy', 'json', 'UDE operation options', {
    default: {},
    description:
      'Advanced UDE deploy toggles: autoDownloadLogsOnFailure, autoSetupOnFirstRun, suppressExplorerWhileDeploying (all booleans, absent = OFF).',
  }),
]

export function findSettingSchema(key: string): SettingsSchemaEntry | undefined {
  return SETTINGS_SCHEMA.find((entry) => entry.key === key)
}

/** Returns an error message, or undefined when the value is valid for the entry. */
export function validateSettingValue(entry: SettingsSchemaEntry, value: unknown): string | undefined {
  const expected = unmetExpectation(entry, value)
  return expected && `"${entry.key}" ${expected}`
}

/** Whether the value can be serialized as JSON without loss. */
function isJsonValue(value: unknown): boolean {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return true
  if (typeof value === 'number') return Number.isFinite(value)
  if (Array.isArray(value)) return value.every(isJsonValue)
  return isPlainObject(value) && Object.values(value).every(isJsonValue)
}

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
      if (typeof value !== 'string') return 'expects one of its declared options'
      if (options.some((option) => option.value === value)) return undefined
      const allowed = options.map((option) => JSON.stringify(option.value)).join(', ')
      return `must be one of ${allowed}, got ${JSON.stringify(value)}`
    }
    case 'number':
      if (typeof value !== 'number' || !Number.isFinite(value)) return 'expects a finite number'
      if (value < min) return `must be ≥ ${min}, got ${value}`
      return value > max ? `must be ≤ ${max}, got ${value}` : undefined
    case 'json':
      return isJsonValue(value)
        ? undefined
        : 'expects a JSON-serializable value (plain objects/arrays/scalars)'
  }
}

function isPlainObject(value: unknown): value is object {
  if (typeof value !== 'object' || value === null) return false
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

function setting(
  key: string,
  category: string,
  type: SettingType,
  label: string,
  rest: Partial<SettingsSchemaEntry> & { description: string },
): SettingsSchemaEntry {
  return { key, category, type, label, default: null, writeOnly: false, blankClears: false, ...rest }
}
