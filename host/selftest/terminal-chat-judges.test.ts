/*
 * Fixes the verdicts of the terminal and chat judges for sample records. Each case compares the
 * outcomes, joined in the order in which the judge returns them, so reordering the checks breaks
 * the tests but rewording their texts doesn't.
 */
import { expect, test } from 'vitest'
import type { ChatRecord } from './records/terminal-chat'
import { judgeChat, judgeTerminal } from './terminal-chat-judges'
import type { Verdict } from './verdict'

const outcomes = (verdicts: Verdict[]) => verdicts.map(({ outcome }) => outcome).join(' ')

test.each([
  [{ tabPresent: true, echoed: true }, 'PASS PASS'],
  [{ tabPresent: true, echoed: false, detail: 'no echo from the pty' }, 'PASS FAIL'],
  [{ tabPresent: false, skipped: true }, 'FAIL SKIP'],
  [{ error: 'broken' }, 'FAIL FAIL'],
])('the terminal record %j gives %s', (record, expected) => {
  expect(outcomes(judgeTerminal(record))).toBe(expected)
})

/**
 * Passes all four checks. The cases below override one field each, to show which verdict depends
 * on it. It has no buttons, which affects the texts alone.
 */
const workingChat: Partial<ChatRecord> = {
  tabActive: 'AI CHAT',
  headerOk: true,
  autoRoundTrip: true,
  sessionsShape: true,
  bogusLoadRejected: true,
  keySource: 'env',
  promptResult: 'done',
}

test.each<[Partial<ChatRecord>, string]>([
  [{}, 'PASS PASS PASS PASS'],
  [{ tabActive: 'TERMINAL' }, 'FAIL PASS PASS PASS'],
  [{ headerOk: false }, 'FAIL PASS PASS PASS'],
  [{ autoRoundTrip: false }, 'PASS FAIL PASS PASS'],
  [{ sessionsShape: false }, 'PASS PASS FAIL PASS'],
  [{ bogusLoadRejected: false }, 'PASS PASS FAIL PASS'],
  [{ promptResult: 'timeout' }, 'PASS PASS PASS SKIP'],
  [{ keySource: null }, 'PASS PASS PASS SKIP'],
])('a chat record with %j gives %s', (change, expected) => {
  expect(outcomes(judgeChat({ ...workingChat, ...change }))).toBe(expected)
})

test('a chat record without fields passes nothing', () => {
  // The last outcome is SKIP because a record without a key source looks the same as one without a
  // key.
  expect(outcomes(judgeChat({ error: 'broken' }))).toBe('FAIL FAIL FAIL SKIP')
})
