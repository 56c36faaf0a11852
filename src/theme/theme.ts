import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { chosenTheme, SHOWN_THEME_KEY, type Theme } from '@tarn-forge/common/theme'
import { h } from '../dom/h'
import type { SettingsWriter, WindowSettings } from '../workbench/window-settings'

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

/**
 * Paints the theme that the host has set on the page, or else the system's preferred one, then keeps the theme in sync
 * with the settings.
 */
export function startTheme(settings: WindowSettings, setEditorTheme: (name: string) => void): void {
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
    set: settings.write,
    prefersLight: () => matchMedia('(prefers-color-scheme: light)').matches,
  }
  const initial = document.documentElement.dataset.theme as Theme | undefined
  paintTheme(initial ?? resolveTheme(host), host)
  // After a reload the browser paints its buttons only when the colour changes.
  themeColor.content = dim(themeColor.content, '#0001')
  requestAnimationFrame(host.updateWindowColor)
  // Dialogs of the page are children of <body>, those of the shell of <html>.
  const dialogs = new MutationObserver(host.updateWindowColor)
  for (const parent of [document.documentElement, document.body]) dialogs.observe(parent, { childList: true })
  settings.follow(['colorTheme', 'themeChosen'], (values) => {
    host.settings = values
    applyTheme(resolveTheme(host), host)
  })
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
    // Each write triggers a push that calls this function again, so writing unchanged values would loop. Before the
    // first theme is stored, an equal value is only the default.
    if (host.settings[key] === value && host.settings.themeChosen === true) continue
    host.settings = { ...host.settings, [key]: value }
    host.set(key, value).catch(reportUnexpected)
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
