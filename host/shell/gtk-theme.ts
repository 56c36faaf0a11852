import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { Theme } from '@tarn-forge/common/theme'

const NAME = 'Tarnforge'

/** The style sheets of GTK's own theme, and the background of our pages. */
const THEMES: Record<Theme, { gtk3: string; gtk4: string; background: string }> = {
  dark: { gtk3: 'Adwaita/gtk-contained-dark.css', gtk4: 'Default/Default-dark.css', background: '#1e1e1e' },
  light: { gtk3: 'Adwaita/gtk-contained.css', gtk4: 'Default/Default-light.css', background: '#ffffff' },
}

/**
 * Returns the environment variables that give the browser a GTK theme. On Linux, a window has that theme's background
 * until its first paint. Pages then take the theme for the system's preference, so set it only for a user who has
 * chosen one.
 */
export function gtkTheme(folder: string, theme: Theme | undefined): NodeJS.ProcessEnv {
  if (!theme || process.platform !== 'linux') return {}
  const { gtk3, gtk4, background } = THEMES[theme]
  try {
    for (const [version, base] of Object.entries({ 'gtk-3.0': gtk3, 'gtk-4.0': gtk4 })) {
      const themeFolder = join(folder, 'themes', NAME, version)
      mkdirSync(themeFolder, { recursive: true })
      const css = `@import url("resource:///org/gtk/libgtk/theme/${base}");
window, .background { background: ${background}; }
`
      writeFileSync(join(themeFolder, 'gtk.css'), css)
    }
  } catch (error) {
    reportUnexpected(error)
    return {}
  }
  const dataFolders = process.env.XDG_DATA_DIRS || '/usr/local/share:/usr/share'
  return { GTK_THEME: NAME, XDG_DATA_DIRS: `${folder}:${dataFolders}` }
}
