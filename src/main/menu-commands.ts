import { dispatch } from '../dom/page-events'
import type { EditorGroups } from '../editor/editor-groups'

type TextField = HTMLInputElement | HTMLTextAreaElement

type EditDispatch =
  | { kind: 'fieldCommand'; command: string }
  | { kind: 'inputPaste' }
  | { kind: 'editorAction'; actionId: string }

/** By channel: what a text field does for it, and what the code editor does. */
const EDIT_COMMANDS: Record<string, [field: string, editor: string]> = {
  'menu:edit-undo': ['undo', 'undo'],
  'menu:edit-redo': ['redo', 'redo'],
  'menu:edit-cut': ['cut', 'editor.action.clipboardCutAction'],
  'menu:edit-copy': ['copy', 'editor.action.clipboardCopyAction'],
  'menu:edit-paste': ['paste', 'editor.action.clipboardPasteAction'],
}

/** Answers the page's listener for the menu rows that arrive as "menu:command"; it ignores rows that others handle. */
export function createMenuCommandDispatcher(
  { activeEditor }: EditorGroups,
  showFindInFiles: () => void,
  restartBuild: () => void,
): (channel: string) => void {
  const commands: Record<string, () => void> = {
    'menu:edit-find-in-files': showFindInFiles,
    'menu:edit-find': () => runEditorAction('actions.find'),
    'menu:edit-replace': () => runEditorAction('editor.action.startFindReplaceAction'),
    'menu:edit-toggle-line-comment': () => runEditorAction('editor.action.commentLine'),
    'menu:edit-toggle-block-comment': () => runEditorAction('editor.action.blockComment'),
    'menu:run-start-build': () => dispatch('xpp:build-model'),
    'menu:run-build-without-sync': () => dispatch('xpp:build-model'),
    'menu:run-build-project': () => dispatch('xpp:build-project'),
    'menu:run-restart-build': restartBuild,
    'menu:model-create': () => dispatch('xpp:model-create'),
    'menu:model-update': () => dispatch('xpp:model-update', {}),
    'menu:model-references': () => dispatch('xpp:model-references', {}),
    'menu:model-deps': () => dispatch('xpp:model-deps', {}),
    'menu:model-delete': () => dispatch('xpp:model-delete', {}),
  }
  for (const channel of Object.keys(EDIT_COMMANDS)) {
    commands[channel] = () => performEditMenuCommand(channel)
  }
  return (channel) => commands[channel]?.()

  function runEditorAction(actionId: string) {
    const editor = activeEditor()
    editor.focus()
    editor.trigger('menu', actionId, null)
  }

  function performEditMenuCommand(channel: string) {
    const field = focusedPlainInput()
    const action = editMenuAction(channel, field !== null)
    if (action?.kind === 'editorAction') runEditorAction(action.actionId)
    else if (action?.kind === 'fieldCommand') document.execCommand(action.command)
    else if (field) void pasteClipboardIntoInput(field)
  }
}

function editMenuAction(channel: string, inputFocused: boolean): EditDispatch | null {
  const [command, actionId] = EDIT_COMMANDS[channel] ?? []
  if (!command || !actionId) return null
  if (!inputFocused) return { kind: 'editorAction', actionId }
  return command === 'paste' ? { kind: 'inputPaste' } : { kind: 'fieldCommand', command }
}

/** The focused text field. The place where the code editor takes its typing is none, its search box is one. */
function focusedPlainInput(): TextField | null {
  const element = document.activeElement
  const isField = element instanceof HTMLTextAreaElement || element instanceof HTMLInputElement
  return isField && element.selectionStart !== null && !element.matches('.inputarea, .ime-text-area')
    ? element
    : null
}

async function pasteClipboardIntoInput(field: TextField): Promise<void> {
  // The user may refuse the page its clipboard; then there is nothing to paste.
  const text = await navigator.clipboard.readText().catch(() => '')
  field.focus()
  // The one way that keeps the field's undo; it also tells the field's listeners and respects a read-only field.
  if (text) document.execCommand('insertText', false, text)
}
