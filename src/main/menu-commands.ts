import { dispatch } from '../dom/page-events'
import type { EditorGroups } from '../editor/editor-groups'

type TextField = HTMLInputElement | HTMLTextAreaElement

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
  { runAction }: Pick<EditorGroups, 'runAction'>,
  showFindInFiles: () => void,
  restartBuild: () => void,
): (channel: string) => void {
  const commands: Record<string, () => void> = {
    'menu:edit-find-in-files': showFindInFiles,
    'menu:edit-find': () => runAction('actions.find'),
    'menu:edit-replace': () => runAction('editor.action.startFindReplaceAction'),
    'menu:edit-toggle-line-comment': () => runAction('editor.action.commentLine'),
    'menu:edit-toggle-block-comment': () => runAction('editor.action.blockComment'),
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
  for (const [channel, [fieldCommand, action]] of Object.entries(EDIT_COMMANDS)) {
    commands[channel] = () => {
      const field = focusedPlainInput()
      if (!field) runAction(action)
      else if (fieldCommand === 'paste') void pasteClipboardIntoInput(field)
      else document.execCommand(fieldCommand)
    }
  }
  return (channel) => commands[channel]?.()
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
