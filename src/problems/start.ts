/*
 * Connects the problems list to the editor, the status bar and the panel tab. The list calls back
 * to open places, to mark a build's findings in open documents and to report counts. In the other
 * direction, created, closed and edited documents make it update its rows. F8 and the window's key
 * handler both end in the inner `openNext`, which applies waiting line moves before it steps.
 */
import { matchesChord } from '@tarn-forge/common/chord'
import { createDebounce } from '@tarn-forge/common/debounce'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { MarkerController } from 'monaco-editor/editor/contrib/gotoError/browser/gotoError.js'
import type * as Monaco from 'monaco-editor/editor.js'
import { unlistedKeys } from '../commands/shortcut-table'
import { listen } from '../dom/listen'
import type { TextModel } from '../editor/editor-types'
import { mapDiagnosticSeverity } from '../language/protocol-types'
import { isDialogOpen } from '../widgets/dialog-frame'
import type { Workbench } from '../workbench/workbench'
import type { Problem } from './problem'
import { createProblemsView } from './problems-view'
import { showMessageAtCursor } from './show-message'

/**
 * Setting markers replaces only those of the same owner, so the marks of others stay.
 */
const MARKER_OWNER = 'build'
/** The rows of a file are drawn again once its lines no longer move. */
const MOVE_DELAY_MS = 150

export function startProblems({
  monaco,
  movedLines,
  editorGroups,
  layout,
  statusBar,
  opener,
}: Workbench): void {
  const open = (uri: string, line: number | undefined, column: number | undefined, takesFocus: boolean) =>
    opener.openLocation(uri, line, column, takesFocus).catch(reportUnexpected)
  const problems = createProblemsView({
    // A document counts as open if the editor has a model for it.
    isOpen: (uri) => monaco.editor.getModel(monaco.Uri.parse(uri)) !== null,
    openLocation: open,
    openBuildLocation: open,
    movedLines,
    markBuildProblems(uri, found) {
      const model = monaco.editor.getModel(monaco.Uri.parse(uri))
      if (model) monaco.editor.setModelMarkers(model, MARKER_OWNER, buildMarkers(monaco, model, found))
    },
    onCounts({ errors, warnings, others }) {
      statusBar.setProblemCounts(errors, warnings)
      layout.setPanelTabCount('problems', errors + warnings + others)
    },
  })
  // A set, so that many edits in one file within the delay redraw its rows once.
  const movedDocuments = new Set<string>()
  const { schedule, flush } = createDebounce(() => {
    for (const uri of movedDocuments) problems.updateBuildProblems(uri)
    movedDocuments.clear()
  }, MOVE_DELAY_MS)
  movedLines.onDidMove((uri) => {
    movedDocuments.add(uri)
    schedule()
  })
  // A build may have reported the file before it was opened, when there was no model to mark.
  // Filling its group again sets the marks now.
  monaco.editor.onDidCreateModel(({ uri }) => problems.updateBuildProblems(uri.toString()))
  monaco.editor.onWillDisposeModel((model) => {
    monaco.editor.setModelMarkers(model, MARKER_OWNER, [])
    problems.closeDocument(model.uri.toString())
  })
  layout.registerPanelTab('problems', 'PROBLEMS', problems)

  // They replace the editor's own actions, which know only the open documents, in their order.
  const { F8 } = monaco.KeyCode
  editorGroups.addEditorAction({
    id: 'editor.action.marker.nextInFiles',
    label: 'Go to Next Problem in Files (Error, Warning, Info)',
    keybindings: [F8],
    run: () => openNext(1),
  })
  editorGroups.addEditorAction({
    id: 'editor.action.marker.prevInFiles',
    label: 'Go to Previous Problem in Files (Error, Warning, Info)',
    keybindings: [monaco.KeyMod.Shift | F8],
    run: () => openNext(-1),
  })
  listen(window, 'keydown', (event) => {
    const isPrevious = matchesChord(event, unlistedKeys.previousProblem)
    const step = matchesChord(event, unlistedKeys.nextProblem) ? 1 : isPrevious ? -1 : 0
    // A key press that was already handled is left alone, so that one press doesn't step twice.
    if (step === 0 || event.defaultPrevented || isDialogOpen()) return
    event.preventDefault()
    void openNext(step)
  })

  async function openNext(step: 1 | -1) {
    // Otherwise the step could start from lines that are up to one delay old.
    flush()
    // The box that Alt+F8 opens would stay at the former problem.
    for (const { editor } of editorGroups.groups()) MarkerController.get(editor)?.close(false)
    await problems.openNext(step)
    // From there, Alt+F8 and the editor's own keys go on.
    showMessageAtCursor(editorGroups.activeEditor())
  }
}

function buildMarkers(
  monaco: typeof Monaco,
  model: TextModel,
  problems: readonly Problem[],
): Monaco.editor.IMarkerData[] {
  return problems.flatMap(({ severity, message, source, code, line, column = 1 }) => {
    if (!line || line > model.getLineCount()) return []
    // Marks the word at the column. Without a word there, the mark spans the line's text without
    // its outer blanks: columns 5 to 11 for four spaces and "foo();". On a blank line both column
    // lookups give 0, which becomes 1.
    const word = model.getWordAtPosition({ lineNumber: line, column })
    return {
      severity: mapDiagnosticSeverity(monaco, severity),
      message,
      source,
      code: code === undefined ? undefined : String(code),
      startLineNumber: line,
      startColumn: word?.startColumn ?? (model.getLineFirstNonWhitespaceColumn(line) || 1),
      endLineNumber: line,
      endColumn: word?.endColumn ?? (model.getLineLastNonWhitespaceColumn(line) || 1),
    }
  })
}
