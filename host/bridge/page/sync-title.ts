import type { HostConnection } from './host-connection'

const DIRTY_MARK = '● '

/** Shows the open workspace folder's name in the window title, in place of the file name that the page writes. */
export function syncTitle(host: HostConnection): void {
  let workspaceName: string | null = null
  let pageTitle = ''
  let writtenTitle: string | null = null

  function updateTitle() {
    if (workspaceName !== null) {
      const title = `${pageTitle.startsWith(DIRTY_MARK) ? DIRTY_MARK : ''}${workspaceName} — Tarnforge`
      if (document.title === title) return
      document.title = title
      // Read it back, because the browser collapses consecutive spaces in a title.
      writtenTitle = document.title
    } else if (writtenTitle !== null) {
      writtenTitle = null
      if (document.title !== pageTitle) document.title = pageTitle
    }
  }

  function setWorkspace(info: unknown) {
    const name = (info as { name?: unknown } | null | undefined)?.name
    workspaceName = typeof name === 'string' ? name : null
    updateTitle()
  }

  function observe() {
    pageTitle = document.title
    // Only the title element matters; watching the whole document would cost every keystroke in an editor.
    new MutationObserver(() => {
      if (document.title === writtenTitle) return
      pageTitle = document.title
      updateTitle()
    }).observe(document.head, { subtree: true, childList: true, characterData: true })
    updateTitle()
  }

  host.listen('workspace:changed', setWorkspace)
  host.request('workspace:get', []).then(setWorkspace, () => {
    // The title stays the page's own until the first "workspace:changed".
  })
  if (document.head) observe()
  else document.addEventListener('DOMContentLoaded', observe, { once: true })
}
