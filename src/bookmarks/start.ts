/*
 * Connects the bookmarks to the workbench. Key chords go through the tracker with the cursor's
 * line, and the view opens documents through the workbench's opener. Two outside sources decide
 * what is loaded: the host's context selects the folder, and storage events announce what other
 * windows have written.
 */
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { pageKeys } from '../commands/shortcut-table'
import { listen } from '../dom/listen'
import { followState } from '../workbench/follow-state'
import type { Workbench } from '../workbench/workbench'
import { BOOKMARKS_KEY, createBookmarks } from './bookmarks'
import { createBookmarksView } from './bookmarks-view'
import { trackBookmarks } from './track-bookmarks'

/** The editor's commands for Ctrl+K Ctrl+0 to Ctrl+9. */
const FOLDING_COMMANDS = [
  'editor.foldAll',
  ...[1, 2, 3, 4, 5, 6, 7].map((level) => `editor.foldLevel${level}`),
  'editor.foldAllMarkerRegions',
  'editor.unfoldAllMarkerRegions',
]

export function startBookmarks(workbench: Workbench): void {
  const { monaco, documents, editorGroups, movedLines, layout, keyChords, opener } = workbench
  // Lets a reload show a bookmark where unsaved edits have moved its saved line.
  const presentLine = (file: string, line: number) => movedLines.atPresentLine({ file, line }).line
  const bookmarks = createBookmarks(localStorage, presentLine)
  const tracker = trackBookmarks(workbench, bookmarks)
  const reveal = (uri: string, line: number, takesFocus: boolean) =>
    opener.openLocation(uri, line, 1, takesFocus)
  const toggleAtCursor = (number: number | null) => {
    const editor = editorGroups.focusedEditor()
    const [model, position] = [editor.getModel(), editor.getPosition()]
    // Without an open document there is no model, and the keys do nothing.
    if (model && position) tracker.toggle(model, position.lineNumber, number)
  }

  layout.registerRightView('bookmarks', 'BOOKMARKS', createBookmarksView(bookmarks, reveal))
  keyChords.on(pageKeys.toggleBookmark, () => toggleAtCursor(null))
  for (let number = 0; number <= 9; number++)
    keyChords.on(`Ctrl+K Ctrl+${number}`, () => toggleAtCursor(number))
  // The bookmarks take these keys, so the palette must not show them beside the folding commands.
  const { KeyCode, KeyMod } = monaco
  // The position in the list is the digit of the chord, so the order matters: index 0 is foldAll,
  // and 1 to 7 are the fold levels. The minus sign removes a command's key binding.
  monaco.editor.addKeybindingRules(
    FOLDING_COMMANDS.map((command, number) => ({
      keybinding: KeyMod.chord(KeyMod.CtrlCmd | KeyCode.KeyK, KeyMod.CtrlCmd | (KeyCode.Digit0 + number)),
      command: `-${command}`,
    })),
  )

  listen(window, 'storage', ({ key }) => {
    // Their lines can be those of a text that this window is still reading.
    if (key === BOOKMARKS_KEY) documents.waitForWrites().then(bookmarks.reload).catch(reportUnexpected)
  })

  // An empty root becomes null, which keeps the bookmarks in memory instead of storing them under
  // an empty name.
  followState(bridge.context.get, bridge.context.onChanged, ({ workspace, root }) =>
    bookmarks.useRoot(workspace ?? (root || null)),
  ).catch(reportUnexpected)
}
