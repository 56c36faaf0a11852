import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { pageKeys } from '../commands/shortcut-table'
import { listen } from '../dom/listen'
import { followState } from '../workbench/follow-state'
import type { Workbench } from '../workbench/workbench'
import { BOOKMARKS_KEY, createBookmarks } from './bookmarks'
import { createBookmarksView } from './bookmarks-view'
import { trackBookmarks } from './track-bookmarks'

export function startBookmarks({
  monaco,
  editorGroups,
  documents,
  layout,
  keyChords,
  opener,
}: Workbench): void {
  const bookmarks = createBookmarks(localStorage)
  const tracker = trackBookmarks(monaco, documents, bookmarks)
  const reveal = (uri: string, line: number, takesFocus: boolean) =>
    opener.openLocation(uri, line, 1, undefined, () => takesFocus)
  const toggleAtCursor = (number: number | null) => {
    const editor = editorGroups.activeEditor()
    const [model, position] = [editor.getModel(), editor.getPosition()]
    if (model && position) tracker.toggle(model, position.lineNumber, number)
  }

  layout.registerRightView('bookmarks', 'BOOKMARKS', createBookmarksView(bookmarks, reveal))
  keyChords.on(pageKeys.toggleBookmark, () => toggleAtCursor(null))
  for (let number = 0; number <= 9; number++)
    keyChords.on(`Ctrl+K Ctrl+${number}`, () => toggleAtCursor(number))

  listen(window, 'storage', ({ key }) => key === BOOKMARKS_KEY && bookmarks.reload())

  const roots: { workspace?: string | null; metadata?: string } = {}
  const updateRoots = (change: typeof roots) => {
    Object.assign(roots, change)
    const { workspace, metadata } = roots
    // Until both are known, the wrong folder's bookmarks could be shown.
    if (workspace === undefined || metadata === undefined) return
    bookmarks.useRoot(workspace ?? (metadata || null))
  }
  followState(bridge.workspace.get, bridge.workspace.onChanged, ({ root }) =>
    updateRoots({ workspace: root }),
  ).catch(reportUnexpected)
  followState(bridge.status.get, bridge.status.onUpdate, ({ aot }) =>
    updateRoots({ metadata: aot.root }),
  ).catch(reportUnexpected)
}
