/*
 * Starts from records that pass every check, replaces one of them per case and compares which
 * checks fail.
 */
import { expect, test } from 'vitest'
import { type FileLifecycle, judgeFileLifecycle } from './file-lifecycle-judges'

/**
 * The same URI serves as tab and model URI, because the save-as check requires the two to be
 * equal.
 */
const uri = 'file:///root/new.xpp'
const created = { uri: 'untitled:1', modelUri: 'untitled:1', dirty: true }
const saved = { tabUri: uri, modelUri: uri, dirty: false, untitledGone: true }
const reopened = {
  modelUri: uri,
  contentOk: true,
  hover: { contents: 'tts_statement' },
  hasAction: true,
  landed: 'file:///root/AxTable/SalesTable.xml',
}
const good = { created, saved, onDisk: true, closed: { stillOpen: false }, reopened }

// The second column holds the first word of each expected failure text, in the order of the
// verdicts. A lost reopen record fails three checks, since the hover and the definition are read
// from it too.
test.each<[Partial<FileLifecycle>, string[]]>([
  [{}, []],
  [{ created: { error: 'no tab' } }, ['new']],
  [{ created: { ...created, dirty: false } }, ['new']],
  [{ created: { ...created, modelUri: uri } }, ['new']],
  [{ onDisk: false }, ['save-as']],
  [{ saved: { ...saved, untitledGone: false } }, ['save-as']],
  [{ saved: { ...saved, dirty: undefined } }, ['save-as']],
  [{ closed: {} }, ['close']],
  [{ reopened: { ...reopened, hover: null } }, ['hover']],
  [{ reopened: { ...reopened, landed: uri } }, ['definition']],
  [{ reopened: { error: 'no model' } }, ['reopen', 'hover', 'definition']],
])('%j fails the checks %j', (change, failed) => {
  // The spread replaces a whole record, so a case that changes a single field has to spread the
  // good record itself.
  const failures = judgeFileLifecycle('/root/new.xpp', { ...good, ...change }).filter(
    ({ outcome }) => outcome === 'FAIL',
  )
  expect(failures.map(({ text }) => text.split(' ')[0])).toEqual(failed)
})
