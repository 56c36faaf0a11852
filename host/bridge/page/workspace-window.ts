import type { HostConnection } from './host-connection'

const CHORD_TIMEOUT_MS = 1000
const DIRTY_MARK = '● '

/** Shows the open workspace folder's name in the window title, in place of the file name that the page writes. */
export function syncTitle(host: HostConnection): void {
  let workspaceName: string | null = null
  let pageTitle = ''
  let writtenTitle: string | null = null

  function apply() {
    if (workspaceName !== null) {
      const title = `${pageTitle.startsWith(DIRTY_MARK) ? DIRTY_MARK : ''}${workspaceName} — Tarnforge`
      if (document.title === title) return
      writtenTitle = title
      document.title = title
    } else if (writtenTitle !== null) {
      writtenTitle = null
      if (document.title !== pageTitle) document.title = pageTitle
    }
  }

  function take(info: unknown) {
    const name = (info as { name?: unknown } | null | undefined)?.name
    workspaceName = typeof name === 'string' ? name : null
    apply()
  }

  function observe() {
    pageTitle = document.title
    // Only the title element matters; watching the whole document would cost every keystroke in an editor.
    new MutationObserver(() => {
      if (document.title === writtenTitle) return
      pageTitle = document.title
      apply()
    }).observe(document.head, { subtree: true, childList: true, characterData: true })
    apply()
  }

  host.listen('workspace:changed', take)
  host.request('workspace:get', []).then(take, () => {
    // The title stays the page's own until the first "workspace:changed".
  })
  if (document.head) observe()
  else document.addEventListener('DOMContentLoaded', observe, { once: true })
}

/** Ctrl+K Ctrl+O asks for a workspace folder, whatever has the focus. */
export function installWorkspaceChord(host: HostConnection): void {
  let armed: ReturnType<typeof setTimeout> | undefined

  function disarm() {
    clearTimeout(armed)
    armed = undefined
  }

  window.addEventListener(
    'keydown',
    (event) => {
      const onlyCtrl = event.ctrlKey && !event.shiftKey && !event.altKey && !event.metaKey
      const key = event.key.toLowerCase()
      if (armed !== undefined && onlyCtrl && key === 'o') {
        event.preventDefault()
        event.stopPropagation()
        disarm()
        host.request('workspace:choose', []).catch(() => {
          // The host says itself why a folder can't be opened.
        })
        return
      }
      if (key !== 'control') disarm()
      if (onlyCtrl && key === 'k') armed = setTimeout(disarm, CHORD_TIMEOUT_MS)
    },
    { capture: true },
  )
}
