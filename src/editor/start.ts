import { matchesChord } from '@tarn-forge/common/chord'
import { bridge } from '../bridge'
import { unlistedKeys } from '../commands/shortcut-table'
import { listen } from '../dom/listen'
import { followOpenFolders } from '../workbench/open-folders'
import type { Workbench } from '../workbench/workbench'
import { beginLabelsWithoutIndentation, indentLikeSurroundingCode } from './code-indentation'
import { installEditMenu } from './edit-menu'
import { applyEditorAppearance } from './editor-appearance'
import { explainTabFocus } from './explain-tab-focus'
import { leaveInputBoxesAtOnce } from './leave-input-boxes'
import { tokenizeEditsAtOnce, tokenizeVisibleLinesAtOnce } from './tokenize-at-once'

/** What takes the focus for a while. */
const OVERLAYS = '[role="dialog"], [role="menu"], .focus-claim'

export function startEditor({ monaco, editorGroups, menus }: Workbench): void {
  editorGroups.forEachEditor((editor) => {
    applyEditorAppearance(monaco, editor)
    indentLikeSurroundingCode(editor)
    beginLabelsWithoutIndentation(editor)
    tokenizeEditsAtOnce(editor)
    tokenizeVisibleLinesAtOnce(editor)
    leaveInputBoxesAtOnce(editor)
  })
  // In the code, Alt+R opens the Run menu instead of changing how the search works.
  const altR = monaco.KeyMod.Alt | monaco.KeyCode.KeyR
  monaco.editor.addKeybindingRules([
    { keybinding: altR, command: '-toggleFindRegex' },
    { keybinding: altR, command: 'toggleFindRegex', when: 'editorFocus && !editorTextFocus' },
  ])
  explainTabFocus(monaco, editorGroups)
  installEditMenu(menus, editorGroups)
  followOpenFolders(editorGroups.setOpenFolders)
  bridge.layout.onSplitEditor(editorGroups.splitRight)

  // Works from every view, except the terminal, whose shell gets the key. The focused editor handles it itself.
  listen(window, 'keydown', (event) => {
    if (event.defaultPrevented || !matchesChord(event, unlistedKeys.goToLine)) return
    const editor = editorGroups.activeEditor()
    if (!editor.getModel() || !editor.getContainerDomNode().checkVisibility()) return
    event.preventDefault()
    editorGroups.runAction('editor.action.gotoLine')
  })

  // Hiding the focused view drops the focus to <body>; move it to the editor instead.
  listen(document, 'focusout', ({ target, relatedTarget }) => {
    // With a related target, the focus is on its way to that element.
    if (relatedTarget || !(target instanceof Element)) return
    if (!target.checkVisibility()) return focusEditorIfLost()
    // The event precedes the removal of an overlay, which then returns the focus, unless what had it is gone, too.
    const overlay = target.closest(OVERLAYS)
    queueMicrotask(() => overlay?.isConnected === false && focusEditorIfLost())
  })

  function focusEditorIfLost() {
    if (document.activeElement === document.body) editorGroups.activeEditor().focus()
  }
}
