/*
 * Reads from the page what the find, search, build and edit commands have done, and prepares the
 * editor for the edit commands. The setup probe loads a fixed text and selects a word, others move
 * the selection, cursor or focus, and the state probe returns the resulting text, selection and
 * focus. They share the first group's editor, so the setup has to run before the probes that look
 * for a word in it.
 */
import type { Probe } from '../probe-types'
import type { MenuProbes } from '../records/menus'
import { findOrCreateModel } from './editor-models'
import { measure } from './layout'
import { hook, queryAll, sleep, waitFor } from './page-access'
import { cancelDialog, openDialog, waitForDialog } from './workbench-access'

const FIND_TIMEOUT_MS = 5000
const DOCUMENT_URI = 'file:///selftest-editmenu.xpp'
const DOCUMENT_TEXT = `class EditMenuSelfTest {
    void run() {
        alpha beta gamma;
    }
}
`

export const editFindProbe: Probe<MenuProbes['editFindProbe']> = async () => ({
  findVisible: !!(await waitFor(
    () => document.querySelector('#editor .find-widget.visible'),
    FIND_TIMEOUT_MS,
  )),
})

export const findInFilesProbe: Probe<MenuProbes['findInFilesProbe']> = async () => ({
  searchVisible: measure('search-view')?.visible ?? false,
  sidebarDockVisible: (measure('dock-left')?.w ?? 0) > 0,
})

export const runBuildProbe: Probe<MenuProbes['runBuildProbe']> = async () => {
  const opened = !!(await waitForDialog())
  // The checkboxes are counted while the dialog is still open, before it is cancelled below.
  const modelCount = queryAll('#build-model-list input[type=checkbox]').length
  cancelDialog()
  await sleep(200)
  return { opened, modelCount, dismissed: !openDialog() }
}

export const editMenuSetupProbe: Probe<MenuProbes['editMenuSetupProbe']> = async () => {
  const { editor } = hook()
  const model = findOrCreateModel(DOCUMENT_URI, '', 'xpp')
  // A model left by an earlier run may hold edited text, so the text is set in either case.
  model.setValue(DOCUMENT_TEXT)
  editor.setModel(model)
  editor.setSelection(firstRangeOf('beta'))
  editor.focus()
  await sleep(300)
  return { selected: selectedText() }
}

export const editMenuPositionProbe: Probe<MenuProbes['editMenuPositionProbe']> = async () => {
  // Setting a position also clears the selection, which leaves the cursor directly before the
  // word.
  hook().editor.setPosition(firstRangeOf('gamma').getStartPosition())
  return { positioned: true }
}

export const editMenuSelectAlphaProbe: Probe<MenuProbes['editMenuSelectAlphaProbe']> = async () => {
  hook().editor.setSelection(firstRangeOf('alpha'))
  return { selected: selectedText() }
}

export const editMenuFocusButtonProbe: Probe<MenuProbes['editMenuFocusButtonProbe']> = async () => {
  const [button] = queryAll('.titlebar-menu-button')
  button?.focus()
  // Without a button this is false, because the active element is an element or null but never
  // undefined.
  return { moved: document.activeElement === button }
}

export const editMenuStateProbe: Probe<MenuProbes['editMenuStateProbe']> = async () => {
  const { editor } = hook()
  return {
    value: editor.getModel()?.getValue() ?? null,
    selectionText: selectedText(),
    selectionEmpty: editor.getSelection()?.isEmpty() ?? null,
    activeClass: document.activeElement?.className ?? null,
    docFocus: document.hasFocus(),
  }
}

function firstRangeOf(word: string) {
  const match = hook()
    .editor.getModel()
    ?.findNextMatch(word, { lineNumber: 1, column: 1 }, false, true, null, false)
  if (!match) throw new Error(`the editor's text does not contain "${word}"`)
  return match.range
}

function selectedText(): string | null {
  const { editor } = hook()
  const selection = editor.getSelection()
  // An empty selection gives an empty string; null means that there is no selection or no model.
  return (selection && editor.getModel()?.getValueInRange(selection)) ?? null
}
