import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { TarnForgeBridge } from '../../host/bridge/channels'
import { h } from '../dom/h'

type WorkbenchTheme = 'dark' | 'light'

export interface ThemeHost {
  /** The elements that carry the theme as `data-theme`; the style sheet switches its palette on it. */
  roots: Pick<HTMLElement, 'dataset'>[]
  setEditorTheme(name: string): void
  /** Gives the browser's window buttons the background of the painted title bar. */
  updateWindowColor(): void
  /** The stored settings as last read. */
  settings: Record<string, unknown>
  set: SettingsWriter
  prefersLight(): boolean
}

export type SettingsWriter = TarnForgeBridge['settings']['set']

/**
 * Paints the system's preferred theme at once, then keeps the theme in sync with the settings. Returns a
 * settings writer that applies a new colour theme without waiting for the host's push.
 */
export function startTheme(
  settings: Pick<TarnForgeBridge['settings'], 'get' | 'set' | 'onChanged'>,
  setEditorTheme: (name: string) => void,
): SettingsWriter {
  const themeColor = document.head.appendChild(h('meta', { name: 'theme-color' }))
  const host: ThemeHost = {
    roots: [document.documentElement, document.getElementById('app') ?? document.body],
    setEditorTheme,
    updateWindowColor() {
      themeColor.content = getComputedStyle(document.documentElement).getPropertyValue('--surface-bar')
    },
    settings: {},
    set: settings.set,
    prefersLight: () => matchMedia('(prefers-color-scheme: light)').matches,
  }
  const onSettings = ({ values }: { values: Record<string, unknown> }) => {
    host.settings = values
    applyTheme(resolveTheme(host), host)
  }
  paintTheme(resolveTheme(host), host)
  settings.onChanged(onSettings)
  settings.get().then(onSettings).catch(reportUnexpected)
  return withThemeApply(settings.set, host)
}

/** Returns the stored theme if one has been chosen, and the system's preference otherwise. */
export function resolveTheme({ settings, prefersLight }: ThemeHost): WorkbenchTheme {
  if (settings.themeChosen === true) return settings.colorTheme === 'light' ? 'light' : 'dark'
  return prefersLight() ? 'light' : 'dark'
}

function paintTheme(theme: WorkbenchTheme, { roots, setEditorTheme, updateWindowColor }: ThemeHost): void {
  for (const root of roots) root.dataset.theme = theme
  setEditorTheme(editorThemeFor(theme))
  updateWindowColor()
}

/** Paints the theme and stores it as the chosen one. */
export function applyTheme(theme: WorkbenchTheme, host: ThemeHost): void {
  paintTheme(theme, host)
  for (const [key, value] of Object.entries({ colorTheme: theme, themeChosen: true })) {
    // Each write triggers a push that calls this function again, so writing unchanged values would loop.
    if (host.settings[key] === value) continue
    host.settings = { ...host.settings, [key]: value }
    host.set(key, value).catch(reportUnexpected)
  }
}

export function withThemeApply(set: SettingsWriter, host: ThemeHost): SettingsWriter {
  return async (key, value) => {
    const result = await set(key, value)
    if (key === 'themeChosen' && result.ok) host.settings = { ...host.settings, themeChosen: value }
    if (key === 'colorTheme' && result.ok) {
      host.settings = { ...host.settings, colorTheme: value }
      applyTheme(value === 'light' ? 'light' : 'dark', host)
    }
    return result
  }
}

const editorThemeFor = (theme: WorkbenchTheme) => (theme === 'light' ? 'xpp-light' : 'xpp-dark')
