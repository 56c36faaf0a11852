/*
 * Exercises the two language judges with hand-made records, so no window is needed. Each table row
 * spreads one changed field over a record that passes, and the helper reduces the verdicts to
 * their failure texts. That shows both that the intended check notices the change and that its
 * neighbours do not. The last test covers the opposite extreme, a record that carries nothing but
 * an error.
 */
import { expect, test } from 'vitest'
import { judgeCdata, judgeDefinition } from './language-judges'
import type { Verdict } from './verdict'

const TABLE = 'file:///root/Suite/Foundation/AxTable/SalesTable.xml'
const EDT = 'file:///root/Suite/Foundation/AxEdt/SalesId.xml'
const failures = (verdicts: Verdict[]) => verdicts.filter((v) => v.outcome === 'FAIL').map((v) => v.text)

/**
 * This record must pass all five checks, because the rows below count any additional failure as an
 * error.
 */
const definition = {
  statusBarText: 'AOT: ready LSP: connected',
  treeModelCount: 2,
  hoverOnTtsBegin: { contents: 'tts_statement' },
  directLspResult: { uri: TABLE },
  landedModel: TABLE,
  isOnName: true,
}

test.each([
  [{ statusBarText: 'AOT: ready' }, 'status bar missing segments: "AOT: ready"'],
  [{ treeModelCount: 0 }, 'explorer summary is empty (B5 regression)'],
  [{ hoverOnTtsBegin: null }, 'hover on ttsBegin returned ""'],
  [{ directLspResult: { uri: EDT } }, 'provider chain did not resolve SalesTable'],
  [{ landedModel: EDT }, 'editor did not navigate (xpp.goToDefinition)'],
  [{ isOnName: false }, 'editor did not navigate (xpp.goToDefinition)'],
])('a definition record with %j fails that check alone', (change, text) => {
  // The array has exactly one element, so a second failing check breaks the test as much as a
  // missing one.
  expect(failures(judgeDefinition({ ...definition, ...change }))).toEqual([text])
})

const cdata = {
  languageFeatures: 'full',
  marker: { line: 14, message: 'missing ;' },
  markerCount: 1,
  hasAction: true,
  landed: TABLE,
  isOnName: true,
  edtMarkers: 0,
}

test.each([
  [{ languageFeatures: 'degraded-no-binding' }, 'lsp.languageFeatures = "degraded-no-binding"'],
  [{ marker: null }, 'no CDATA diagnostic at XML line 13/14 (marker=null'],
  [{ marker: { line: 3, message: '' } }, '(marker={"line":3'],
  [{ landed: EDT }, 'definition inside CDATA (hasAction=true'],
  [{ edtMarkers: 2 }, 'AxEdt XML has 2 marker(s)'],
])('a CDATA record with %j fails that check alone', (change, text) => {
  // Only a fragment is compared, since the full texts go on with further fields, such as the
  // marker count.
  expect(failures(judgeCdata({ ...cdata, ...change }))).toEqual([expect.stringContaining(text)])
})

test('a record with only an error fails every check', () => {
  const record = { error: 'not registered' }
  // Five definition checks and four CDATA checks make nine. A new check in either judge changes
  // this number.
  expect(failures([...judgeDefinition(record), ...judgeCdata(record)])).toHaveLength(9)
})
