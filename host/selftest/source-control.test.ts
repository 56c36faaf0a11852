/*
 * Checks that the source control judges report a failure when a step goes wrong. One group runs
 * the complete local self-test with the arguments of a single git method replaced, and reads what
 * it prints. The others hand made-up records to the bridge and round-trip judges, so they need no
 * window or repository.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { CallGit, RepositoryMethods } from '../git/git-protocol'
import { runGitMethod } from '../git/worker/git-methods'
import { runGitLocalSelfTest } from './source-control'
import { judgeGitRemoteBridge, judgeRoundTrip, type RoundTripRecord } from './source-control-judges'

/**
 * Returns what the local self-test writes with console.log. An exception inside the run goes to
 * console.error instead, so it gives an empty array here and can't pass for the expected FAIL
 * line.
 */
async function linesOf(callGit: CallGit) {
  const log = vi.spyOn(console, 'log').mockImplementation(() => {})
  onTestFinished(() => log.mockRestore())
  await runGitLocalSelfTest({ callGit })
  return log.mock.calls.flat()
}

test.each<[string, keyof RepositoryMethods, object]>([
  ['a discard does nothing', 'discard', { paths: [] }],
  ['a discard reverts the wrong file', 'discard', { paths: ['a.txt'] }],
  ['staging takes both files', 'stage', { paths: ['a.txt', 'b.txt'] }],
])('the check fails when %s', async (_fault, brokenMethod, wrongArgs) => {
  // The later spread wins: a discard of b.txt becomes one of a.txt, while arguments that wrongArgs
  // doesn't name stay as they were.
  const brokenGit: CallGit = (method, args) =>
    runGitMethod(method, method === brokenMethod ? { ...args, ...wrongArgs } : args)
  expect(await linesOf(brokenGit)).toEqual([expect.stringMatching(/^\[selftest\] FAIL: /)])
})

test.each([
  [{ missing: true as const }],
  [{ error: 'broken' }],
  [{ shape: false, prefsDefault: false, autoFetchRoundTrip: true, panelPresent: true }],
  [{ prefsDefault: true, autoFetchRoundTrip: false, branchSegPresent: true }],
])('the bridge record %j fails all three checks', (record) => {
  expect(judgeGitRemoteBridge(record).map(({ outcome }) => outcome)).toEqual(['FAIL', 'FAIL', 'FAIL'])
})

const level = { upstream: 'origin/main', ahead: 0, behind: 0, incoming: [], outgoing: [] }
const behind = { ...level, behind: 1, incoming: [{ message: 'b1' }] }
const ahead = { ...level, ahead: 1, outgoing: [{ message: 'a2' }] }
const STEPS = ['publish+state', 'no-phantom-remote', 'fetch+incoming', 'pull-ff-only', 'outgoing', 'push']

test.each<[string, Partial<RoundTripRecord>]>([
  ['publish+state', { published: { ...level, upstream: null } }],
  ['no-phantom-remote', { unfetched: behind }],
  ['fetch+incoming', { fetched: { ...behind, incoming: [] } }],
  ['pull-ff-only', { pulledFileExists: false }],
  ['outgoing', { committed: level }],
  ['push', { pushed: ahead }],
])('a round trip with a wrong %s step lists the others', (step, change) => {
  // The states of a good run: level, still level before the fetch, one behind after it, level
  // after the pull, one ahead after a commit, level after the push. The change is spread last, so
  // it replaces just its own field.
  const states = { published: level, unfetched: level, fetched: behind, pulled: level, committed: ahead }
  expect(judgeRoundTrip({ ...states, pushed: level, pulledFileExists: true, ...change })).toEqual({
    outcome: 'FAIL',
    text: `git-remote round-trip incomplete (${STEPS.filter((name) => name !== step).join(',')})`,
  })
})
