/*
 * Checks the order and the counts of the test tree, and how old results, expected tests and new
 * results combine into one state per node.
 */
import { expect, test } from 'vitest'
import type { TestOutcome } from './channels'
import { buildTestTree, computeNodeStates, splitTestName } from './test-tree'

test('sorts models and classes by name, and methods by line', () => {
  const methods = [9, null, 2].map((line) => ({ name: `test${line}`, line, viaAttribute: false }))
  const row = (model: string, name: string) => ({ model, name, filePath: '', baseClass: '', methods })
  const { models, ...counts } = buildTestTree([row('N', 'a'), row('M', 'C'), row('N', 'B')])
  // Names are compared by character code, which puts the capital B before the small a.
  expect(models.map(({ model, classes }) => [model, ...classes.map(({ name }) => name)])).toEqual([
    ['M', 'C'],
    ['N', 'B', 'a'],
  ])
  expect(models[0]?.classes[0]?.methods.map(({ line }) => line)).toEqual([null, 2, 9])
  expect(counts).toEqual({ classCount: 3, methodCount: 9 })
})

test('a class has the worst state of its methods', () => {
  const result = (name: string, outcome: TestOutcome) => ({
    ...splitTestName(name),
    outcome,
    durationMs: null,
    message: null,
  })
  // B.b has no result yet, and 'running' outranks the pass of B.a. The new pass of C.b outranks
  // the old one of C.a.
  const states = computeNodeStates({
    old: [result('A.a', 'passed'), result('C.a', 'passed'), result('D.a', 'failed')],
    seed: ['A.a', 'A.b', 'B.a', 'B.b'].map(splitTestName),
    results: [result('A.a', 'failed'), result('B.a', 'passed'), result('C.b', 'passed')],
  })
  expect(states).toMatchObject({ A: 'fail', 'A/b': 'running', B: 'running', C: 'pass', D: 'old-fail' })
})
