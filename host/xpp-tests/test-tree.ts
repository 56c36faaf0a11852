import { methodKey } from '@tarn-forge/common/test-node-key'
import type { DiscoveredTestClass } from '@tarn-forge/metadata-index/rows'
import type { TestCaseResult, TestName, TestNodeState, TestNodeStates, TestTree } from './channels'

const OUTCOME_GLYPH = { passed: 'pass', failed: 'fail', skipped: 'stale' } as const
const OLD_OUTCOME_GLYPH = { passed: 'old-pass', failed: 'old-fail', skipped: 'stale' } as const
const SEVERITY: Record<TestNodeState, number> = {
  stale: 0,
  'old-pass': 1,
  pass: 2,
  'old-fail': 3,
  running: 4,
  fail: 5,
}

/** Groups the index's rows by model. Models and classes are sorted by name, methods by line, inherited ones last. */
export function buildTestTree(rows: DiscoveredTestClass[]): TestTree {
  const tree: TestTree = { models: [], classCount: rows.length, methodCount: 0 }
  const sorted = [...rows].sort((a, b) => compare(a.model, b.model) || compare(a.name, b.name))
  for (const { model, name, filePath, baseClass, methods } of sorted) {
    if (tree.models.at(-1)?.model !== model) tree.models.push({ model, classes: [] })
    const byLine = [...methods].sort(
      (a, b) =>
        compare(a.filePath ?? '', b.filePath ?? '') ||
        (a.line ?? 0) - (b.line ?? 0) ||
        compare(a.name, b.name),
    )
    tree.models.at(-1)!.classes.push({ name, filePath, baseClass, methods: byLine })
    tree.methodCount += methods.length
  }
  return tree
}

/** Splits "Namespace.Class.method" or "Class.method". Any other name is a method without a class. */
export function splitTestName(name: string): TestName {
  const [className, method] = name.split('.').filter(Boolean).slice(-2)
  return className && method ? { className, method } : { className: '', method: name }
}

interface NodeStateSources {
  /** The tests that are expected to run. */
  seed: TestName[]
  results: Iterable<TestCaseResult>
  /** The last outcomes of earlier runs. */
  old: Iterable<TestCaseResult>
}

/** A result overrides "running", which overrides an old result. A class has the worst state of its methods. */
export function computeNodeStates({ seed, results, old }: NodeStateSources): TestNodeStates {
  const states = new Map<string, TestNodeState>()
  const keyOf = (test: TestName) => (test.method ? methodKey(test) : test.className)
  for (const result of old) states.set(keyOf(result), OLD_OUTCOME_GLYPH[result.outcome])
  for (const test of seed) states.set(keyOf(test), 'running')
  for (const result of results) states.set(keyOf(result), OUTCOME_GLYPH[result.outcome])

  const classStates = new Map<string, TestNodeState>()
  for (const [key, state] of states) {
    const slash = key.indexOf('/')
    if (slash < 1) continue
    const className = key.slice(0, slash)
    const worst = classStates.get(className)
    if (!worst || SEVERITY[state] > SEVERITY[worst]) classStates.set(className, state)
  }
  return Object.fromEntries([...states, ...classStates])
}

function compare(a: string, b: string): number {
  return Number(a > b) - Number(a < b)
}
