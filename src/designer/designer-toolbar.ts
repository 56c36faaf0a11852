/*
 * Builds the toolbar of a designer session, whose buttons run session actions or close it. The bar
 * doesn't follow the session by itself: the caller has to call `draw` after a change of state. A
 * click first runs the host's `beforeAction` and then the action, and a rejected action ends in
 * `reportUnexpected`.
 */
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { h } from '../dom/h'
import { iconButton, toolButton } from '../widgets/buttons'
import { closeIcon } from '../widgets/icon'
import { createToolbar } from '../widgets/toolbar'
import { type DesignerPanelSession, stateOf } from './panel-session'

export interface ToolbarHost {
  beforeAction(): void
  close(): Promise<void>
  /** Returns the folder that a tab would show beside the name. */
  folder(): string | undefined
}

export function createDesignerToolbar(
  session: DesignerPanelSession,
  { beforeAction, close, folder }: ToolbarHost,
) {
  // `Promise.resolve` lets an action return a plain value or a promise.
  const action = (run: () => unknown) => () => {
    beforeAction()
    Promise.resolve(run()).catch(reportUnexpected)
  }
  // Read once, when the bar is built. A session without a form state counts as editable.
  const readOnly = session.snapshot().formState?.readOnly === true
  const dirtyMark = h('span', { className: 'designer-dirty', title: 'Unsaved designer changes' }, '●')
  const save = toolButton('Save', {
    disabled: readOnly,
    title: readOnly
      ? 'Extension documents are read-only'
      : 'Validate and write the file (blocked by new errors)',
    onclick: action(() => session.save({ restoreFile: true })),
  })
  const undo = toolButton('Undo', { title: 'Undo the last designer change', onclick: action(session.undo) })
  const redo = toolButton('Redo', { title: 'Redo the last undone change', onclick: action(session.redo) })
  const folderLabel = h('span', { className: 'row-detail' })
  const element = createToolbar('Designer', [
    h('b', { className: 'designer-name row-text', title: session.relPath }, session.name),
    folderLabel,
    h('span', { className: 'badge' }, session.kind.toUpperCase()),
    dirtyMark,
    'spacer',
    save,
    undo,
    redo,
    iconButton(closeIcon, 'Close the designer session', { onclick: action(close) }),
  ])

  function draw() {
    const { dirty, canUndo, canRedo } = stateOf(session.snapshot())
    // Must be read before the buttons are disabled below, because that can take the focus away.
    const focused = document.activeElement
    folderLabel.textContent = folder() ?? ''
    folderLabel.hidden = !folderLabel.textContent
    dirtyMark.hidden = !dirty
    save.classList.toggle('primary', dirty)
    undo.disabled = !canUndo
    redo.disabled = !canRedo
    // A disabled button loses the focus.
    if (focused === undo && !canUndo) redo.focus()
    // The focus moves to the opposite button, so the keyboard can go on from there after the last
    // possible step.
    if (focused === redo && !canRedo) undo.focus()
  }

  // Saving through the button keeps `beforeAction` in the path and does nothing while the button
  // is disabled.
  return { element, draw, save: () => save.click() }
}
