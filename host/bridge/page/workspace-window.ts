import { matchesChord } from '@tarn-forge/common/chord'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { HostConnection } from './host-connection'

const CHORD_TIMEOUT_MS = 1000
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

/** Ctrl+K Ctrl+O asks for a workspace folder, whatever has the focus. */
export function installWorkspaceChord(host: HostConnection): void {
  let armedAt = Number.NEGATIVE_INFINITY

  window.addEventListener(
    'keydown',
    (event) => {
      // Ctrl may be released and pressed again between the two keys.
      if (event.key === 'Control' || event.key === 'Meta') return
      const isArmed = event.timeStamp - armedAt <= CHORD_TIMEOUT_MS
      armedAt = matchesChord(event, 'Ctrl+K') ? event.timeStamp : Number.NEGATIVE_INFINITY
      if (!isArmed || !matchesChord(event, 'Ctrl+O')) return
      event.preventDefault()
      event.stopPropagation()
      host.request('workspace:choose', []).catch(reportUnexpected)
    },
    { capture: true },
  )
}
