/*
 * Judges what the page and the clipboard show after a menu command. Each function combines its
 * conditions into one verdict and puts the raw records, as JSON, into the failure text for
 * diagnosis. The edit judges assume one fixed sequence on a text with alpha, beta and gamma: copy
 * and cut beta, paste it before gamma, undo, redo, then cut alpha and undo with the focus
 * elsewhere. The text conditions are exported, so the runner can wait for the same state that is
 * judged afterwards.
 */
import type { Observed } from './probe-types'
import type {
  EditorState,
  FindInFilesRecord,
  FindRecord,
  FocusRecord,
  RunBuildRecord,
  SelectionRecord,
} from './records/menus'
import { check } from './verdict'

type State = Observed<EditorState>

const json = JSON.stringify

export const judgeFind = (record: Observed<FindRecord>) =>
  check(
    record.findVisible,
    'menu:edit-find opens the editor find widget (G4.1)',
    `menu:edit-find did not open the find widget (${json(record)})`,
  )

/**
 * The Search view may exist inside a hidden dock, so both must be visible.
 */
export const judgeFindInFiles = (record: Observed<FindInFilesRecord>) =>
  check(
    record.searchVisible && record.sidebarDockVisible,
    'menu:edit-find-in-files reveals the Search view (G4.1)',
    `menu:edit-find-in-files (${json(record)})`,
  )

/**
 * The dialog must also close again, or it would stay open over the page. The model count is only
 * reported; it does not affect the outcome.
 */
export const judgeStartBuild = (record: Observed<RunBuildRecord>) =>
  check(
    record.opened && record.dismissed,
    `menu:run-start-build opens the model picker (${record.modelCount} models), Cancel dismisses (G4.2)`,
    `menu:run-start-build (${json(record)})`,
  )

/** Returns a condition on the editor's text. Like `lacks`, it is false for an editor without a document. */
export const contains = (word: string) => (state: State) => state.value?.includes(word) === true

/**
 * Not the negation of contains: without a document the optional chain gives undefined, and both
 * conditions are false. An editor that lost its document thus never passes as one from which the
 * word was removed.
 */
export const lacks = (word: string) => (state: State) => state.value?.includes(word) === false

export const judgeEditSetup = (record: Observed<SelectionRecord>) =>
  check(
    record.selected === 'beta',
    'edit-menu setup selected beta in the active editor (S1)',
    `edit-menu setup (${json(record)})`,
  )

/**
 * The selection must survive, which tells a copy from a cut: both put beta on the clipboard.
 */
export const judgeCopy = (state: State, clipboard: string) =>
  check(
    clipboard === 'beta' && state.selectionText === 'beta',
    'menu:edit-copy put the selection on the OS clipboard (S1)',
    `menu:edit-copy (clipboard=${json(clipboard)}, state=${json(state)})`,
  )

/**
 * The clipboard alone proves nothing here, as the copy before has already put beta there. The text
 * and the selection have to change as well.
 */
export const judgeCut = (state: State, clipboard: string) =>
  check(
    lacks('beta')(state) && state.selectionEmpty && clipboard === 'beta',
    'menu:edit-cut removed the selection and clipboard holds it (S1)',
    `menu:edit-cut (clipboard=${json(clipboard)}, state=${json(state)})`,
  )

/**
 * Looks for the joined word, since beta alone would not show where the text was inserted. After
 * the cut, 'alpha  gamma;' becomes 'alpha  betagamma;'.
 */
export const judgePaste = (state: State) =>
  check(
    contains('betagamma')(state),
    'menu:edit-paste inserted clipboard text at the cursor (S1)',
    `menu:edit-paste (state=${json(state)})`,
  )

export const judgeUndo = (state: State) =>
  check(
    lacks('betagamma')(state),
    'menu:edit-undo reverted the paste (S1)',
    `menu:edit-undo (state=${json(state)})`,
  )

export const judgeRedo = (state: State) =>
  check(
    contains('betagamma')(state),
    'menu:edit-redo re-applied the paste (S1)',
    `menu:edit-redo (state=${json(state)})`,
  )

/**
 * Guards the two checks that follow: they mean something only if alpha is selected and the focus
 * has really left the editor.
 */
export const judgeFocusMove = (selection: Observed<SelectionRecord>, focus: Observed<FocusRecord>) =>
  check(
    selection.selected === 'alpha' && focus.moved,
    'regression setup — alpha selected, focus on a title-bar menu button (S1)',
    `regression setup (selection=${json(selection)}, focus=${json(focus)})`,
  )

/**
 * The clipboard still holds beta from the earlier steps, so finding alpha shows that this cut
 * reached it.
 */
export const judgeCutFromButton = (state: State, clipboard: string) =>
  check(
    lacks('alpha')(state) && clipboard === 'alpha',
    'menu:edit-cut works with focus on a title-bar menu button (S1 regression)',
    `menu:edit-cut after focus steal (clipboard=${json(clipboard)}, state=${json(state)})`,
  )

/**
 * Alpha was removed by the cut before, so its return shows that the undo acted on the editor.
 */
export const judgeUndoFromButton = (state: State) =>
  check(
    contains('alpha')(state),
    'menu:edit-undo works with focus on a title-bar menu button (S1 regression)',
    `menu:edit-undo after focus steal (state=${json(state)})`,
  )
