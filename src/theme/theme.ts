import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { chosenTheme, SHOWN_THEME_KEY, type Theme } from '@tarn-forge/common/theme'
import type { TarnForgeBridge } from '../../host/bridge/channels'
import { h } from '../dom/h'
import { followState } from '../workbench/follow-state'

export interface ThemeHost {
  /** The elements that carry the theme as `data-theme`; the style sheet switches its palette on it. */
  roots: Pick<HTMLElement, 'dataset'>[]
  setEditorTheme(name: string): void
  /** Keeps the theme for a reload of the page. */
  remember(theme: Theme): void
  /** Gives the browser's window buttons the background of the painted title bar. */
  updateWindowColor(): void
  /** The stored settings as last read. */
  settings: Record<string, unknown>
  set: SettingsWriter
  prefersLight(): boolean
}

export type SettingsWriter = TarnForgeBridge['settings']['set']

/**
 * Paints the theme that the host has set on the page, or else the system's preferred one, then keeps the theme in sync
 * with the settings. Returns a settings writer that applies a new colour theme without waiting for the host's push.
 */
export function startTheme(
  settings: Pick<TarnForgeBridge['settings'], 'get' | 'set' | 'onChanged'>,
  setEditorTheme: (name: string) => void,
): SettingsWriter {
  const themeColor = document.head.appendChild(h('meta', { name: 'theme-color' }))
  const host: ThemeHost = {
    roots: [document.documentElement, document.getElementById('app') ?? document.body],
    setEditorTheme,
    remember: (theme) => sessionStorage.setItem(SHOWN_THEME_KEY, theme),
    updateWindowColor() {
      const style = getComputedStyle(document.documentElement)
      const isDimmed = document.querySelector('.dialog-backdrop, [data-dims-window]') !== null
      const colour = style.getPropertyValue('--surface-bar')
      themeColor.content = isDimmed ? dim(colour, style.getPropertyValue('--backdrop')) : colour
    },
    settings: {},
    set: settings.set,
    prefersLight: () => matchMedia('(prefers-color-scheme: light)').matches,
  }
  const onSettings = ({ values }: { values: Record<string, unknown> }) => {
    host.settings = values
    applyTheme(resolveTheme(host), host)
  }
  const initial = document.documentElement.dataset.theme as Theme | undefined
  paintTheme(initial ?? resolveTheme(host), host)
  // After a reload the browser paints its buttons only when the colour changes.
  themeColor.content = dim(themeColor.content, '#0001')
  requestAnimationFrame(host.updateWindowColor)
  // Dialogs of the page are children of <body>, those of the shell of <html>.
  const dialogs = new MutationObserver(host.updateWindowColor)
  for (const parent of [document.documentElement, document.body]) dialogs.observe(parent, { childList: true })
  followState(settings.get, settings.onChanged, onSettings).catch(reportUnexpected)
  return withThemeApply(settings.set, host)
}

/** Returns the stored theme if one has been chosen, and the system's preference otherwise. */
export function resolveTheme({ settings, prefersLight }: ThemeHost): Theme {
  return chosenTheme(settings) ?? (prefersLight() ? 'light' : 'dark')
}

function paintTheme(theme: Theme, { roots, setEditorTheme, remember, updateWindowColor }: ThemeHost): void {
  for (const root of roots) root.dataset.theme = theme
  setEditorTheme(editorThemeFor(theme))
  remember(theme)
  updateWindowColor()
}

/** Paints the theme and stores it as the chosen one. */
export function applyTheme(theme: Theme, host: ThemeHost): void {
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

/** Returns what a colour like "#181818" looks like under a translucent black like "#0008". */
export function dim(colour: string, black: string): string {
  const light = 1 - Number.parseInt(black.trim().slice(-1), 16) / 15
  const channels = colour.trim().match(/[\da-f]{2}/gi) ?? []
  const dimmed = channels.map((channel) => Math.round(Number.parseInt(channel, 16) * light))
  return `#${dimmed.map((value) => value.toString(16).padStart(2, '0')).join('')}`
}

const editorThemeFor = (theme: Theme) => (theme === 'light' ? 'xpp-light' : 'xpp-dark')
