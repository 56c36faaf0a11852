/*
 * Tests the theme functions without a page: hostWith returns a host whose setting writes and
 * paints land in arrays.
 */
import { expect, test } from 'vitest'
import type { SettingsWriter } from '../workbench/window-settings'
import { applyTheme, dim, resolveTheme, type ThemeHost } from './theme'

function hostWith(settings: Record<string, unknown>, prefersLight = false) {
  const written: [string, unknown][] = []
  const painted: string[] = []
  const accept = (async (key, value) => {
    written.push([key, value])
    return { ok: true }
  }) as SettingsWriter
  const root = { dataset: {} as DOMStringMap }
  const host: ThemeHost = {
    roots: [root],
    // Recording both names shows that the root already has its theme when the editor gets its own.
    setEditorTheme: (name) => painted.push(`${root.dataset.theme} ${name}`),
    remember() {},
    updateWindowColor() {},
    settings,
    set: accept,
    prefersLight: () => prefersLight,
  }
  return { host, written, painted }
}

// A stored theme counts only if it was chosen. An unknown chosen one gives dark, even when the
// system prefers light.
test.each([
  [{}, true, 'light'],
  [{}, false, 'dark'],
  [{ colorTheme: 'light', themeChosen: true }, false, 'light'],
  [{ colorTheme: 'light', themeChosen: false }, false, 'dark'],
  [{ colorTheme: 'pink', themeChosen: true }, true, 'dark'],
])('settings %j with prefersLight=%s resolve to %s', (settings, prefersLight, theme) =>
  expect(resolveTheme(hostWith(settings, prefersLight).host)).toBe(theme),
)

// "#0008" leaves 7/15 of each channel: 0x18 is 24, which becomes 11.2 and rounds to 0b.
test('the window buttons are dimmed like the page under a dialog', () =>
  expect([dim('#181818', ' #0008'), dim('#f5f5f5', '#0004')]).toEqual(['#0b0b0b', '#b4b4b4']))

test('applying stores the theme as chosen, once', () => {
  // Nothing is stored yet, so these are the defaults.
  const { host, written, painted } = hostWith({ colorTheme: 'dark', themeChosen: false })
  // The first call writes both keys, although dark is already the value, and updates
  // host.settings; the second therefore only paints.
  applyTheme('dark', host)
  applyTheme('dark', host)
  expect(painted).toEqual(['dark xpp-dark', 'dark xpp-dark'])
  expect(written).toEqual([
    ['colorTheme', 'dark'],
    ['themeChosen', true],
  ])
})
