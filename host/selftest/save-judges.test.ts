/*
 * Tests the two save judges on hand-written records, without a window or a disk. The build table
 * compares three outcomes at once, in the order flush, file content, build message.
 */
import { expect, test } from 'vitest'
import { DIRTY_BUILD_TEXT, SAVE_TEST_TEXT } from './records/save'
import { judgeSave, judgeSaveBeforeBuild } from './save-judges'

// The first row passes and each other row breaks one condition: a final newline is missing, the
// document was never dirty, it stayed dirty, or `dirtyAfter` is absent, which doesn't count as
// false.
test.each([
  [{ dirtyBefore: true, dirtyAfter: false }, SAVE_TEST_TEXT, 'PASS'],
  [{ dirtyBefore: true, dirtyAfter: false }, SAVE_TEST_TEXT.slice(0, -1), 'FAIL'],
  [{ dirtyBefore: false, dirtyAfter: false }, SAVE_TEST_TEXT, 'FAIL'],
  [{ dirtyBefore: true, dirtyAfter: true }, SAVE_TEST_TEXT, 'FAIL'],
  [{ dirtyBefore: true }, SAVE_TEST_TEXT, 'FAIL'],
])('saving with %j and "%s" on disk gives %s', (record, text, outcome) => {
  expect(judgeSave(record, { path: 'a.xpp', text }).outcome).toBe(outcome)
})

const SAVED = '--- saved 1 dirty file(s) before build ---\n'
const UNAVAILABLE = '--- Build unavailable: no compiler ---\n'
const SUCCEEDED = '--- Build succeeded ---\n'
const exited = (exitCode: number) => ({ available: true, lastResult: { exitCode } })
/**
 * This base record, a build without a compiler, passes all three checks; each row below overrides
 * some of its fields.
 */
const noCompiler = {
  dirtyBefore: true,
  state: { available: false, lastResult: null },
  output: SAVED + UNAVAILABLE,
}

// A failed build passes if its output admits the failure, while a success line next to exit code 1
// or an unavailable compiler fails.
test.each([
  [{}, 'PASS PASS PASS'],
  [{ dirtyBefore: false }, 'FAIL PASS PASS'],
  [{ output: UNAVAILABLE }, 'FAIL PASS PASS'],
  [{ output: `${SAVED}--- Build FAILED ---` }, 'PASS PASS FAIL'],
  [{ output: SAVED + UNAVAILABLE + SUCCEEDED }, 'PASS PASS FAIL'],
  [{ state: undefined }, 'PASS PASS FAIL'],
  [{ state: exited(0), output: SAVED + SUCCEEDED }, 'PASS PASS PASS'],
  [{ state: exited(1), output: SAVED + SUCCEEDED }, 'PASS PASS FAIL'],
  [{ state: exited(1), output: `${SAVED}--- Build FAILED ---` }, 'PASS PASS PASS'],
  [{ state: exited(0), output: SAVED }, 'PASS PASS FAIL'],
])('a build record with %j gives %s', (change, outcomes) => {
  // Because of the spread order, a row's explicit `state: undefined` replaces the base state.
  const verdicts = judgeSaveBeforeBuild(
    { ...noCompiler, ...change },
    { path: 'a.xpp', text: DIRTY_BUILD_TEXT },
  )
  expect(verdicts.map(({ outcome }) => outcome).join(' ')).toBe(outcomes)
})

test('an error and a missing file fail every build check', () => {
  const verdicts = judgeSaveBeforeBuild({ error: 'failed' }, { path: 'a.xpp', text: null })
  expect(verdicts.map(({ outcome }) => outcome)).toEqual(['FAIL', 'FAIL', 'FAIL'])
})
