/*
 * Feeds the menu judges records of things going wrong and expects each to fail. The editor states
 * form a chain that mirrors the edit sequence, from the original text through cut and paste to the
 * second cut, so a step that did nothing is modelled by handing the judge the state before it.
 */
import { expect, test } from 'vitest'
import {
  judgeCopy,
  judgeCut,
  judgeCutFromButton,
  judgeEditSetup,
  judgeFind,
  judgeFindInFiles,
  judgeFocusMove,
  judgePaste,
  judgeRedo,
  judgeStartBuild,
  judgeUndo,
  judgeUndoFromButton,
} from './menus-judges'

/**
 * The value before any edit. Cutting beta leaves the two spaces that surrounded it.
 */
const original = { value: 'alpha beta gamma;', selectionText: 'beta', selectionEmpty: false }
const cut = { value: 'alpha  gamma;', selectionText: '', selectionEmpty: true }
/**
 * The paste lands directly before gamma, which produces the joined word betagamma that the
 * original text does not contain.
 */
const pasted = { value: 'alpha  betagamma;' }
const withoutAlpha = { value: '  betagamma;' }

// Most rows spoil one condition and leave the others met. In the row where cut keeps the text, for
// example, the selection is empty and the clipboard is right, so only the remaining text can cause
// the failure.
test.each([
  ['the find probe failed', judgeFind({ error: 'broken' })],
  ['the side bar stays hidden', judgeFindInFiles({ searchVisible: true, sidebarDockVisible: false })],
  ['the Search view is missing', judgeFindInFiles({ sidebarDockVisible: true })],
  ['the build dialog does not open', judgeStartBuild({ opened: false, dismissed: true })],
  ['the build dialog stays', judgeStartBuild({ opened: true, modelCount: 2, dismissed: false })],
  ['nothing is selected', judgeEditSetup({ selected: '' })],
  ['copy misses the clipboard', judgeCopy(original, '')],
  ['copy loses the selection', judgeCopy(cut, 'beta')],
  ['cut keeps the text', judgeCut({ ...original, selectionEmpty: true }, 'beta')],
  ['cut misses the clipboard', judgeCut(cut, '')],
  ['cut finds no document', judgeCut({ ...cut, value: null }, 'beta')],
  ['paste does nothing', judgePaste(cut)],
  ['undo does nothing', judgeUndo(pasted)],
  ['undo finds no document', judgeUndo({})],
  ['redo does nothing', judgeRedo(cut)],
  ['the focus does not move', judgeFocusMove({ selected: 'alpha' }, { moved: false })],
  ['the wrong word is selected', judgeFocusMove({ selected: 'beta' }, { moved: true })],
  ['cut ignores the editor after the focus moved', judgeCutFromButton(pasted, 'alpha')],
  ['the second cut leaves the old clipboard', judgeCutFromButton(withoutAlpha, 'beta')],
  ['undo ignores the editor after the focus moved', judgeUndoFromButton(withoutAlpha)],
])('fails when %s', (_, verdict) => expect(verdict.outcome).toBe('FAIL'))
