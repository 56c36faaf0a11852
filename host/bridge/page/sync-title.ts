import type { HostConnection } from './host-connection'

const DIRTY_MARK = '● '
const NAME_SUFFIX = ' — Tarnforge'

/**
 * Shows the open workspace folder's name in the window title, in place of the file name that the page writes. Leaves out
 * the application's name in a web app's window, because the browser puts it before the title.
 */
export function syncTitle(host: HostConnection): void {
  const webAppModes = matchMedia('(display-mode: unframed), (display-mode: window-controls-overlay)')
  let isWebApp = webAppModes.matches
  let workspaceName: string | null = null
  let pageTitle = ''
  let writtenTitle: string | null = null

  function composeTitle() {
    const dirtyMark = pageTitle.startsWith(DIRTY_MARK) ? DIRTY_MARK : ''
    const title = workspaceName === null ? pageTitle : dirtyMark + workspaceName + NAME_SUFFIX
    return isWebApp && title.endsWith(NAME_SUFFIX) ? title.slice(0, -NAME_SUFFIX.length) : title
  }

  function updateTitle() {
    // The page may have changed its title in this very task, before the observer is called.
    if (document.title !== writtenTitle) pageTitle = document.title
    const title = composeTitle()
    if (document.title === title) return
    document.title = title
    // Read it back, because the browser collapses consecutive spaces in a title.
    writtenTitle = title === pageTitle ? null : document.title
  }

  function setWorkspace(info: unknown) {
    const name = (info as { name?: unknown } | null | undefined)?.name
    workspaceName = typeof name === 'string' ? name : null
    updateTitle()
  }

  function observe() {
    // Only the title element matters; watching the whole document would cost every keystroke in an editor.
    new MutationObserver(() => {
      if (document.title !== writtenTitle) updateTitle()
    }).observe(document.head, { subtree: true, childList: true, characterData: true })
    // A new window gets its display mode late, and loses it while it is in full screen.
    webAppModes.addEventListener('change', () => {
      isWebApp ||= webAppModes.matches
      updateTitle()
    })
    updateTitle()
  }

  host.listen('workspace:changed', setWorkspace)
  host.request('workspace:get', []).then(setWorkspace, () => {
    // The title stays the page's own until the first "workspace:changed".
  })
  if (document.head) observe()
  else document.addEventListener('DOMContentLoaded', observe, { once: true })
}
