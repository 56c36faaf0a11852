export type Theme = 'dark' | 'light'

/** Returns the theme that the user has chosen, or undefined while the system's preference applies. */
export function chosenTheme(settings: Record<string, unknown>): Theme | undefined {
  if (settings.themeChosen !== true) return undefined
  return settings.colorTheme === 'light' ? 'light' : 'dark'
}

/** Where a page keeps the theme that it shows, so that a reload starts with it. */
export const SHOWN_THEME_KEY = 'tarn-forge.shown-theme'
