/*
 * Fixes the verdicts for opening and closing a workspace folder. The samples describe a run in
 * which everything worked, and each case changes a part of the record or the stored root. The
 * outcomes are compared in the order in which the judge returns them.
 */
import { expect, test } from 'vitest'
import type { Verdict } from './verdict'
import { judgeWorkspaceClear, judgeWorkspaceSet } from './workspace-judges'

const folder = '/temp/ws'
const info = { root: folder, name: 'ws' }
const none = { root: null, name: null }
const opened = {
  setInfo: info,
  getInfo: info,
  events: [info],
  titleAfterSet: '● ws — Tarnforge',
  recents: [{ path: folder, kind: 'folder' as const }],
}
const cleared = { getInfo: none, events: [none], titleAfterClear: 'Tarnforge' }
const outcomes = (verdicts: Verdict[]) => verdicts.map(({ outcome }) => outcome).join(' ')

// The title "● ws" passes because a web app's window leaves out the application's name, while a
// bare "Tarnforge" lacks the folder.
test.each([
  [opened, folder, 'PASS PASS PASS PASS'],
  [opened, null, 'FAIL PASS PASS PASS'],
  [{ ...opened, events: [none], recents: [] }, folder, 'PASS FAIL PASS FAIL'],
  [{ ...opened, titleAfterSet: '● ws' }, folder, 'PASS PASS PASS PASS'],
  [{ ...opened, titleAfterSet: 'Tarnforge' }, folder, 'PASS PASS FAIL PASS'],
  [{ error: 'refused' }, folder, 'FAIL FAIL FAIL FAIL'],
])('opening: %j with the stored root %j gives %s', (record, stored, expected) => {
  expect(outcomes(judgeWorkspaceSet(folder, record, stored))).toBe(expected)
})

// After closing, the title of another document passes, but "ws" fails, since it still names the
// folder.
test.each([
  [cleared, null, 'PASS PASS PASS'],
  [cleared, folder, 'FAIL PASS PASS'],
  [{ ...cleared, titleAfterClear: '● sample.xpp' }, null, 'PASS PASS PASS'],
  [{ ...cleared, titleAfterClear: 'ws' }, null, 'PASS PASS FAIL'],
  [{ ...cleared, events: [info], titleAfterClear: '● ws — Tarnforge' }, null, 'PASS FAIL FAIL'],
  [{}, null, 'FAIL FAIL FAIL'],
])('closing: %j with the stored root %j gives %s', (record, stored, expected) => {
  expect(outcomes(judgeWorkspaceClear(folder, record, stored, 'Tarnforge'))).toBe(expected)
})
