/*
 * Switches between documents with a list that exists only while Ctrl is held. Tab activations in
 * every group feed the recent order; the first matching key press opens the list from it, and
 * further presses move the selection. Releasing Ctrl, clicking a row or leaving the window
 * activates the selection, while Escape drops it. Both ways out go through `close`, which removes
 * the list and its listeners.
 */
import './tab-switcher.css'
import { matchesChord } from '@tarn-forge/common/chord'
import { createCleanup } from '@tarn-forge/common/cleanup'
import { pageKeys } from '../commands/shortcut-table'
import { h } from '../dom/h'
import { listen } from '../dom/listen'
import type { EditorGroup } from '../editor/editor-group'
import type { EditorGroups } from '../editor/editor-groups'
import { uriLabelParts } from '../editor/uri-label'
import type { Documents } from '../files/documents'
import { rowLabel } from '../widgets/row-label'
import { createRecentTabs } from './recent-tabs'

/**
 * While Ctrl is held, Tab cycles through the active group's documents in most-recently-used order.
 * Releasing Ctrl activates the selected one.
 */
export function initTabSwitcher(editorGroups: EditorGroups, documents: Pick<Documents, 'onRename'>): void {
  const recentTabs = createRecentTabs()
  documents.onRename(recentTabs.followRename)
  // Set only while the list is open, so repeated key presses move the selection instead of opening
  // a second list.
  let opened: { move(step: 1 | -1): void } | undefined

  const trackGroup = ({ id, tabs, editor }: EditorGroup) => {
    tabs.onActivate((uri) => recentTabs.touch(id, uri))
    // The editor is disposed when its group closes, which is when the remaining group takes over
    // the recorded tabs.
    editor.onDidDispose(recentTabs.joinGroups)
  }
  editorGroups.groups().forEach(trackGroup)
  editorGroups.onDidCreateGroup(trackGroup)

  listen(
    window,
    'keydown',
    (event) => {
      const step = matchesChord(event, pageKeys.nextEditor)
        ? 1
        : matchesChord(event, pageKeys.previousEditor)
          ? -1
          : 0
      if (step === 0) return
      // Runs before the count is checked, so the shortcut is swallowed even when there is nothing
      // to switch to.
      event.preventDefault()
      event.stopPropagation()
      const uris = recentTabs.tabsOf(editorGroups.activeGroup())
      if (uris.length < 2) return
      // The list starts on the active document at index 0, so the first step forward lands on the
      // one used before it. The rows stay fixed until the list closes.
      opened ??= openList(uris)
      opened.move(step)
    },
    true,
  )

  function openList(uris: readonly string[]) {
    const cleanup = createCleanup()
    let selected = 0
    const rows = uris.map((uri, index) => {
      const row = buildRow(uri, editorGroups.labelOf(uri))
      row.onmousemove = () => select(index)
      row.onclick = () => {
        select(index)
        commit()
      }
      return row
    })
    const list = h(
      'div',
      { className: 'tab-switcher raised', role: 'listbox', ariaLabel: 'Open editors' },
      ...rows,
    )
    // Prevents a click in the list from taking the focus away from the editor.
    list.addEventListener('mousedown', (event) => event.preventDefault())
    document.body.append(list)
    cleanup.add(() => list.remove())
    // If Ctrl is released in another window, no `keyup` arrives here, so losing the window focus
    // commits at once.
    cleanup.add(listen(window, 'blur', ({ target }) => target === window && commit()))
    cleanup.add(listen(window, 'keyup', finishOnKey, true))
    cleanup.add(listen(window, 'keydown', (event) => event.key === 'Escape' && finishOnKey(event), true))
    // Adding the length avoids a negative index: with 3 rows, going back from 0 gives (0 - 1 + 3)
    // % 3 = 2.
    return { move: (step: 1 | -1) => select((selected + step + uris.length) % uris.length) }

    function select(index: number) {
      rows[selected]!.ariaSelected = null
      const row = rows[index]!
      row.ariaSelected = 'true'
      row.scrollIntoView({ block: 'nearest' })
      selected = index
    }

    function finishOnKey(event: KeyboardEvent) {
      // Releasing Shift is ignored, so the direction can change while the list is open.
      const isModifier = event.key === 'Control' || event.key === 'Meta'
      if (!isModifier && event.key !== 'Escape') return
      event.preventDefault()
      event.stopPropagation()
      if (isModifier) commit()
      else close()
    }

    function close() {
      opened = undefined
      cleanup.dispose()
    }

    function commit() {
      // Closing first removes the blur and key listeners before the activation and focus change
      // below. The activation then moves the document to the front of the recent order.
      close()
      const { tabs, editor } = editorGroups.activeGroup()
      tabs.activate(uris[selected]!)
      editor.focus()
    }
  }
}

function buildRow(uri: string, label: string) {
  const { folder } = uriLabelParts(uri)
  return h(
    'div',
    { className: 'tab-switcher-row', role: 'option', title: folder ? `${label}\n${folder}` : label },
    rowLabel(label),
    // The style sheet truncates a long folder at its start; <bdi> keeps the text left-to-right.
    h('small', {}, h('bdi', {}, folder)),
  )
}
