import { TabFocus } from 'monaco-editor/editor/browser/config/tabFocus.js'
import { MessageController } from 'monaco-editor/editor/contrib/message/browser/messageController.js'
import type * as Monaco from 'monaco-editor/editor.js'
import type { EditorGroups } from './editor-groups'

const TAB_LEAVES = 'Tab now leaves the editor. Press Ctrl+M in the editor to indent with Tab again.'
const TAB_INDENTS = 'Tab indents again.'

/**
 * Ctrl+M makes Tab move the focus, but it also begins several shortcuts of Visual Studio, whose users press it without
 * knowing. They are told at the cursor, and again when Tab leaves the editor: the second key of such a shortcut may
 * have closed the first message.
 */
export function explainTabFocus({ KeyCode }: typeof Monaco, editorGroups: EditorGroups): void {
  TabFocus.onDidChangeTabFocus((leaves) => {
    for (const { editor } of editorGroups.groups()) MessageController.get(editor)?.closeMessage()
    showMessage(editorGroups.focusedEditor(), leaves ? TAB_LEAVES : TAB_INDENTS)
  })
  editorGroups.forEachEditor((editor) => {
    editor.onKeyDown(({ keyCode }) => {
      if (keyCode !== KeyCode.Tab || !TabFocus.getTabFocusMode()) return
      // The browser moves the focus after this event.
      setTimeout(() => editor.hasTextFocus() || showMessage(editor, TAB_LEAVES))
    })
  })
}

function showMessage(editor: Monaco.editor.ICodeEditor, message: string) {
  const position = editor.getPosition()
  if (position) MessageController.get(editor)?.showMessage(message, position)
}
