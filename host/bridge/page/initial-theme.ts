import { SHOWN_THEME_KEY, type Theme } from '@tarn-forge/common/theme'

/** Sets the theme before the first paint. The page reads its settings later, and then keeps the theme up to date. */
export function setInitialTheme(chosen: Theme | undefined): void {
  const theme = sessionStorage.getItem(SHOWN_THEME_KEY) ?? chosen
  if (!theme) return
  // At this point the document has no elements yet.
  new MutationObserver((_changes, observer) => {
    document.documentElement.dataset.theme = theme
    observer.disconnect()
  }).observe(document, { childList: true })
}
