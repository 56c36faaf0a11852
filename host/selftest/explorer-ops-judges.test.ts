/*
 * Checks that each step of the explorer record counts in one verdict only, and that a failed or
 * cut-off probe can't pass.
 */
import { expect, test } from 'vitest'
import { judgeExplorerOps } from './explorer-ops-judges'
import type { ExplorerOpsSteps } from './records/explorer-ops'

/**
 * A record in which everything succeeded; the cases below spoil one step at a time.
 */
const steps: ExplorerOpsSteps = {
  workspaceMode: true,
  mkdir: true,
  treeHasFolder: true,
  newFile: true,
  treeHasFile: true,
  rename: true,
  treeHasRenamed: true,
  delete: true,
  treeDroppedFile: true,
  escapeRefused: true,
  reservedRefused: true,
  aotModeRestored: true,
}

// Sorting leaves open which of the three verdicts fails. A step that no verdict reads would give
// three passes, and a step read by two would give two failures.
test.each(Object.keys(steps))('exactly one check fails when %s is false or missing', (step) => {
  for (const value of [false, undefined]) {
    const verdicts = judgeExplorerOps({ steps: { ...steps, [step]: value } })
    expect(verdicts.map(({ outcome }) => outcome).sort()).toEqual(['FAIL', 'PASS', 'PASS'])
  }
})

test('a record without steps fails every check', () => {
  expect(judgeExplorerOps({ error: 'lost' }).map(({ outcome }) => outcome)).toEqual(['FAIL', 'FAIL', 'FAIL'])
})

// JSON leaves out steps that were never reached, so the first text ends at the last one recorded.
test('the failures show how far the probe got and what stopped it', () => {
  const verdicts = judgeExplorerOps({ steps: { workspaceMode: true }, detail: 'Error: lost' })
  expect(verdicts.map(({ outcome, separator, text }) => outcome + separator + text)).toEqual([
    'FAIL explorer-ops round-trip ({"workspaceMode":true}, Error: lost)',
    'FAIL explorer-ops validation (escapeRefused=undefined, reservedRefused=undefined)',
    'FAIL explorer-ops hand-back (aotModeRestored=undefined)',
  ])
})
