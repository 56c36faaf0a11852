/*
 * Checks the verdict that `judgeBuild` draws from a build's state, which lets a deploy go on or
 * stops it. The cases start from `succeeded`, a build without errors, and replace only the fields
 * that matter, so an expected detail can be traced to one branch.
 */
import { expect, test } from 'vitest'
import type { BuildState } from '../build/channels'
import { judgeBuild } from './build-step'

const result = (errors: number, exitCode: number) => ({
  lastResult: { module: 'A', errors, exitCode, warnings: 0, envCount: 0, durationMs: 1, upToDate: false },
})
/** A build of a package whose labels have changed. */
function stages(labels: 'succeeded' | 'unavailable') {
  const finished = { errors: 0, warnings: 0, durationMs: 1, exitCode: 0 }
  // Compile has to come first: `judgeBuild` takes the first stage as the compiler's and requires
  // the later ones to have succeeded.
  const packages = [
    {
      module: 'A',
      status: 'succeeded' as const,
      stages: [
        { stage: 'compile' as const, status: 'succeeded' as const, ...finished },
        { stage: 'labels' as const, status: labels, ...finished },
      ],
    },
  ]
  return { run: { options: {}, orderingNote: null, packages } }
}
const succeeded = {
  building: false,
  module: 'A',
  available: true,
  unavailableReason: null,
  diagnostics: [],
  ...result(0, 0),
}

test('the deploy learns what the build left out', () => {
  const lacks = 'without the unsaved changes of Run.xml'
  const lastResult = { ...succeeded.lastResult, lacks }
  expect(judgeBuild({ ...succeeded, lastResult }, () => {})).toEqual({ ok: true, lacks })
})

test('a cancelled build cancels the deploy', () => {
  const lastResult = { ...succeeded.lastResult, exitCode: -1, cancelled: true as const }
  expect(judgeBuild({ ...succeeded, lastResult }, () => {})).toEqual({ ok: false, cancelled: true })
})

// Errors count before exit codes: 3 errors stop the deploy even with exit code 0, while exit code
// 1 with 0 errors lets it go on. A null `lastResult` is judged as 1 error.
test.each<[Partial<BuildState>, string | undefined]>([
  [result(0, 1), undefined],
  [result(3, 0), 'build failed (3 errors)'],
  [result(3, -1), 'build failed (3 errors)'],
  [result(0, -1), 'build did not finish — see the build output'],
  [{ lastResult: null }, 'build failed (1 errors)'],
  [{ module: null }, 'build ended with an internal error — see the build output'],
  [{ module: null, available: false, unavailableReason: 'no xppc' }, 'no xppc'],
  [{ unavailableReason: 'busy', refused: true }, 'busy'],
  [stages('succeeded'), undefined],
  [stages('unavailable'), 'the labels were not built — see the build output'],
])('%j stops the deploy with: %s', (changes, detail) => {
  // `toEqual` ignores undefined properties, so a row without a detail also matches a result that
  // has `lacks: undefined`.
  expect(judgeBuild({ ...succeeded, ...changes }, () => {})).toEqual({ ok: !detail, detail })
})
