import type { Menus } from '../commands/menus'
import type { EditorGroups } from './editor-groups'

type TextField = HTMLInputElement | HTMLTextAreaElement

/** Rows that always act on the active editor: its action by menu channel. */
const EDITOR_ACTIONS = {
  'menu:edit-find': 'actions.find',
  'menu:edit-replace': 'editor.action.startFindReplaceAction',
  'menu:edit-toggle-line-comment': 'editor.action.commentLine',
  'menu:edit-toggle-block-comment': 'editor.action.blockComment',
}

/** Rows that act on the focused text field if there is one, and on the active editor otherwise. */
const FIELD_OR_EDITOR_ACTIONS = {
  'menu:edit-undo': { fieldCommand: 'undo', editorAction: 'undo' },
  'menu:edit-redo': { fieldCommand: 'redo', editorAction: 'redo' },
  'menu:edit-cut': { fieldCommand: 'cut', editorAction: 'editor.action.clipboardCutAction' },
  'menu:edit-copy': { fieldCommand: 'copy', editorAction: 'editor.action.clipboardCopyAction' },
  'menu:edit-paste': { fieldCommand: 'paste', editorAction: 'editor.action.clipboardPasteAction' },
}

export function installEditMenu(menus: Menus, { runAction }: Pick<EditorGroups, 'runAction'>): void {
  for (const [channel, action] of Object.entries(EDITOR_ACTIONS))
    menus.handle(channel, () => runAction(action))
  for (const [channel, { fieldCommand, editorAction }] of Object.entries(FIELD_OR_EDITOR_ACTIONS)) {
    menus.handle(channel, () => {
      const field = focusedPlainInput()
      if (!field) runAction(editorAction)
      else if (fieldCommand === 'paste') void pasteClipboardIntoInput(field)
      else document.execCommand(fieldCommand)
    })
  }
}

/** The focused text field. The code editor's hidden textarea doesn't count as one, but its find box does. */
function focusedPlainInput(): TextField | null {
  const element = document.activeElement
  const isField = element instanceof HTMLTextAreaElement || element instanceof HTMLInputElement
  return isField && element.selectionStart !== null && !element.matches('.inputarea, .ime-text-area')
    ? element
    : null
}

async function pasteClipboardIntoInput(field: TextField): Promise<void> {
  // The user may deny clipboard access, in which case there is nothing to paste.
  const text = await navigator.clipboard.readText().catch(() => '')
  field.focus()
  if (!text) return
  // A field that handles pasting itself, like the terminal's, cancels this event.
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', text)
  if (!field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))) return
  // Unlike setting the value, this keeps the undo history, fires "input" and respects a read-only field.
  document.execCommand('insertText', false, text)
}
