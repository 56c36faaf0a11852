import { runInFocusedView } from '../commands/focused-view'
import type { Menus } from '../commands/menus'
import { listen } from '../dom/listen'
import { isTextField, type TextField } from '../dom/text-field'
import type { EditorGroups } from './editor-groups'

type Editors = Pick<EditorGroups, 'runAction' | 'activeEditor'>

/** Rows that search the active editor, wherever the focus is. */
const FIND_ACTIONS = {
  'menu:edit-find': 'actions.find',
  'menu:edit-replace': 'editor.action.startFindReplaceAction',
}

/** Rows that only an editor can use. */
const COMMENT_ACTIONS = {
  'menu:edit-toggle-line-comment': 'editor.action.commentLine',
  'menu:edit-toggle-block-comment': 'editor.action.blockComment',
}

/** Rows that act on whatever has the focus. */
const FOCUS_ACTIONS = {
  'menu:edit-undo': { fieldCommand: 'undo', editorAction: 'undo' },
  'menu:edit-redo': { fieldCommand: 'redo', editorAction: 'redo' },
  'menu:edit-cut': { fieldCommand: 'cut', editorAction: 'editor.action.clipboardCutAction' },
  'menu:edit-copy': { fieldCommand: 'copy', editorAction: 'editor.action.clipboardCopyAction' },
  'menu:edit-paste': { fieldCommand: 'paste', editorAction: 'editor.action.clipboardPasteAction' },
}

/** The places outside the editors where the focus belongs to a view of its own. */
const OTHER_VIEWS = '.dock-zone, [role="dialog"], dialog, [popover]'

export function installEditMenu(menus: Menus, editors: Editors): void {
  for (const [channel, action] of Object.entries(FIND_ACTIONS))
    menus.handle(channel, () => isEditorVisible(editors) && editors.runAction(action))
  for (const [channel, action] of Object.entries(COMMENT_ACTIONS))
    menus.handle(channel, () => isEditorMeant(editors) && editors.runAction(action))
  for (const [channel, { fieldCommand, editorAction }] of Object.entries(FOCUS_ACTIONS)) {
    menus.handle(channel, () => {
      if (runInFocusedView(channel)) return
      const focused = document.activeElement
      const isField = isTextField(focused)
      if (isField && fieldCommand === 'paste') void pasteClipboardIntoInput(focused)
      else if (isField || (fieldCommand === 'copy' && isPageTextSelected()))
        document.execCommand(fieldCommand)
      else if (isEditorMeant(editors)) editors.runAction(editorAction)
    })
  }
  listen(document, 'keydown', selectAllInFocusedView)
}

/**
 * The editor gets a row that changes or copies text only if it has the focus or no other view has it, as after a
 * click in the title bar. An editor that can't be seen gets none.
 */
function isEditorMeant(editors: Editors): boolean {
  const focused = document.activeElement ?? document.body
  // The list of a references preview has no text to edit.
  if (isTextField(focused) || focused.closest('.ref-tree')) return false
  if (focused.closest('.monaco-editor')) return true
  // A dialog whose focused control was disabled or removed leaves the focus on <body>.
  const isInDialog = focused === document.body && document.querySelector('[aria-modal="true"]')
  return !isInDialog && !focused.closest(OTHER_VIEWS) && isEditorVisible(editors)
}

function isEditorVisible({ activeEditor }: Editors): boolean {
  return activeEditor().getContainerDomNode().checkVisibility()
}

/** Whether text outside the fields and editors is selected, such as a line of a log. */
function isPageTextSelected(): boolean {
  const selection = getSelection()
  return selection?.isCollapsed === false && !selection.anchorNode?.parentElement?.closest('.monaco-editor')
}

/** By default, Ctrl+A outside a text field selects the texts of all views. */
function selectAllInFocusedView(event: KeyboardEvent) {
  const { key, ctrlKey, metaKey, shiftKey, altKey, defaultPrevented } = event
  if (defaultPrevented || key.toLowerCase() !== 'a' || !(ctrlKey || metaKey) || shiftKey || altKey) return
  const focused = document.activeElement
  if (!focused || isTextField(focused)) return
  event.preventDefault()
  const selection = getSelection()
  const clicked = selection?.anchorNode?.parentElement
  let region = clicked && focused.contains(clicked) ? clicked : focused
  if (!isSelectable(region)) return
  while (region.parentElement && isSelectable(region.parentElement)) region = region.parentElement
  selection?.selectAllChildren(region)
}

const isSelectable = (element: Element) => getComputedStyle(element).userSelect === 'text'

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
