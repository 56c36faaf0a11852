/*
 * Connects the cheat sheet, the code lenses and the bookmarks to the host bridge, the key chords
 * and the editor. One call starts the three in turn with the same host object, from which each
 * takes what it needs. Afterwards they live by callbacks: menu commands, clicks on a lens, chords,
 * and changes of the workspace or of the stored bookmarks. The active editor is asked for when a
 * callback runs, since it may have changed since the start.
 */
import { isRecord } from '@tarn-forge/common/is-record'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type * as Monaco from 'monaco-editor/editor.js'
import { markedLine, showBookmarkGlyphs } from '../bookmarks/bookmark-glyphs'
import { BOOKMARKS_KEY, createBookmarks } from '../bookmarks/bookmarks'
import { createBookmarksView } from '../bookmarks/bookmarks-view'
import { bridge } from '../bridge'
import { createCheatSheet } from '../cheat-sheet/cheat-sheet'
import type { KeyChords } from '../commands/key-chords'
import { pageKeys } from '../commands/shortcut-table'
import { listen } from '../dom/listen'
import type { CodeEditor } from '../editor/editor-types'
import { registerCodeLens } from '../language/code-lenses'
import type { LanguageDocuments } from '../language/language-documents'
import type { WorkbenchLayout } from '../layout/workbench-layout'
import { showToast } from '../toast/toast'

interface UxShellHost {
  monaco: typeof Monaco
  /** The active editor at the time of the call. */
  activeEditor(): CodeEditor
  layout: WorkbenchLayout
  keyChords: KeyChords
  languageDocuments: LanguageDocuments
  /** Opens the document at the start of a line. */
  reveal(uri: string, line: number): void
}

/** The small services of the workbench, once its views stand. One that fails to start leaves the others alone. */
export function initUxShell(host: UxShellHost): void {
  for (const start of [startCheatSheet, startCodeLenses, startBookmarks]) {
    // Catches what is thrown while starting. Promises that reject later are reported where they
    // are made.
    try {
      start(host)
    } catch (error) {
      reportUnexpected(error)
    }
  }
}

function startCheatSheet({ keyChords }: UxShellHost) {
  const cheatSheet = createCheatSheet(keyChords)
  // The listener gets other menu commands too, so it picks out its own channel.
  bridge.onMenuCommand((channel) => channel === 'menu:help-cheatsheet' && cheatSheet.toggle())
}

function startCodeLenses({ monaco, activeEditor, languageDocuments }: UxShellHost) {
  registerCodeLens(monaco, languageDocuments, {
    showReferences(name, { line, character }) {
      const editor = activeEditor()
      const place = { lineNumber: line + 1, column: character + 1 }
      // Given separators, the search takes whole words only, so "find" is not found inside
      // "findAll".
      const separators = editor.getOption(monaco.editor.EditorOption.wordSeparators)
      // What was typed since may have moved the name.
      const found = editor.getModel()?.findNextMatch(name, place, false, true, separators, false)
      // The cursor has to be set before the trigger, because the reference search works on the
      // name at the cursor. If the name is gone, the place of the lens serves.
      editor.setPosition(found?.range.getStartPosition() ?? place)
      editor.focus()
      editor.trigger('codeLens', 'editor.action.referenceSearch.trigger', null)
    },
    runTest: (request) => void runTest(request).catch(reportUnexpected),
  })
}

/** A run that begins tells of itself in the Testing view. */
async function runTest(request: object) {
  const answer = await bridge.tests.start(request)
  // Only an explicit `ok: false` counts as a refusal; any other answer stays silent.
  if (!isRecord(answer) || answer.ok !== false) return
  showToast(`could not run the test: ${answer.detail ?? answer.reason}`, 'error')
}

function startBookmarks({ monaco, activeEditor, layout, keyChords, reveal }: UxShellHost) {
  const bookmarks = createBookmarks(localStorage)
  // A null number toggles a plain bookmark, 0 to 9 a numbered one. Without a model or a cursor
  // nothing happens.
  const toggleAtCursor = (number: number | null) => {
    const [model, position] = [activeEditor().getModel(), activeEditor().getPosition()]
    if (model && position) bookmarks.toggle(markedLine(model, position.lineNumber), number)
  }

  showBookmarkGlyphs(monaco, bookmarks)
  layout.registerRightView('bookmarks', 'BOOKMARKS', createBookmarksView(bookmarks, reveal))
  keyChords.on(pageKeys.toggleBookmark, () => toggleAtCursor(null))
  for (let number = 0; number <= 9; number++)
    keyChords.on(`Ctrl+K Ctrl+${number}`, () => toggleAtCursor(number))

  // The browser sends this event for changes made in other windows, which keeps their bookmarks
  // and these in step.
  listen(window, 'storage', ({ key }) => key === BOOKMARKS_KEY && bookmarks.reload())
  // Subscribes before it asks for the current root, so that a change in the meantime is not
  // missed.
  bridge.workspace.onChanged(({ root }) => bookmarks.useRoot(root))
  bridge.workspace
    .get()
    .then(({ root }) => bookmarks.useRoot(root))
    .catch(reportUnexpected)
}
