import { methodKey } from '@tarn-forge/common/test-node-key'
import type {
  TestCaseResult,
  TestClass,
  TestNodeState,
  TestNodeStates,
  TestTree,
} from '../../host/xpp-tests/channels'
import { oncePerFrame } from '../dom/once-per-frame'
import type { Icon } from '../widgets/icon'
import { createTree, messageNode, type TreeNode } from '../widgets/tree'
import { shortMessage } from './describe-test-end'

interface TestTreeActions {
  run(classes: TestClass[], method?: string): void
  open(filePath: string, line?: number, takesFocus?: boolean, method?: string): void
}

/** A row with a glyph. `state` is the one that it currently shows. */
interface GlyphRow {
  key: string
  path: string[]
  state: TestNodeState | undefined
}

const testGlyphs: Record<TestNodeState, Icon> = {
  pass: { glyph: '✓', className: 'test-pass', tooltip: 'passed' },
  fail: { glyph: '✗', className: 'test-fail', tooltip: 'failed' },
  running: { glyph: '⟳', className: 'test-running', tooltip: 'running' },
  stale: { glyph: '~', className: 'test-stale', tooltip: 'skipped' },
  'old-pass': { glyph: '✓', className: 'test-pass test-old', tooltip: 'passed in an earlier run' },
  'old-fail': { glyph: '✗', className: 'test-fail test-old', tooltip: 'failed in an earlier run' },
}
/** Keeps the names aligned. */
const NO_GLYPH: Icon = { glyph: '' }
const RUN_ICON: Icon = { glyph: '▶' }
/** When thousands of glyphs change at once, those that don't fit in this time wait for the next frame. */
const FRAME_BUDGET_MS = 5

/** The tree of models, test classes and test methods, with the state of each class and method as a glyph. */
export function createTestTreeView({ run, open }: TestTreeActions) {
  const tree = createTree('Tests')
  let shownJson = ''
  let nodeStates: TestNodeStates = {}
  let glyphRows: GlyphRow[] = []
  /** The messages of failed tests, by method key. */
  let messages = new Map<string, string>()
  /** The rows of each class name, which several models can use. */
  const classPaths = new Map<string, string[][]>()

  const updateGlyphsSoon = oncePerFrame(() => {
    const deadline = performance.now() + FRAME_BUDGET_MS
    for (const row of glyphRows) {
      const state = stateOf(row.key)
      if (state === row.state) continue
      if (performance.now() > deadline) return updateGlyphsSoon()
      row.state = state
      tree.setIcon(row.path, glyphOf(state))
    }
  })

  return {
    element: tree.element,
    focus: tree.focus,
    showTests(
      { models }: TestTree,
      emptyMessage = 'No X++ tests discovered (classes extending SysTestCase).',
    ) {
      // Discovery runs after every save, and usually finds the same tests.
      const json = JSON.stringify(models.length > 0 ? models : emptyMessage)
      if (json === shownJson) return
      shownJson = json
      glyphRows = []
      classPaths.clear()
      tree.show('tests', models.length > 0 ? models.map(modelNode) : [messageNode(emptyMessage)])
    },
    showStates(states: TestNodeStates) {
      nodeStates = states
      updateGlyphsSoon()
    },
    /** Shows the message of each failed test below its row. */
    showFailures(results: TestCaseResult[]) {
      const before = messages
      messages = new Map()
      for (const result of results)
        if (result.outcome === 'failed' && result.message) messages.set(methodKey(result), result.message)
      const changed = [...before.keys(), ...messages.keys()].filter(
        (key) => before.get(key) !== messages.get(key),
      )
      for (const className of new Set(changed.map((key) => key.slice(0, key.indexOf('/')))))
        for (const path of classPaths.get(className) ?? []) tree.refresh(path)
    },
  }

  function stateOf(key: string) {
    return Object.hasOwn(nodeStates, key) ? nodeStates[key] : undefined
  }

  /** Registers a row whose glyph follows the state of `key`. Its node is made on demand: a closed branch loads later. */
  function withGlyph(key: string, parentPath: string[], node: TreeNode): () => TreeNode {
    const row = { key, path: [...parentPath, node.key], state: stateOf(key) }
    glyphRows.push(row)
    return () => ({ ...node, icon: glyphOf(row.state) })
  }

  function modelNode({ model, classes }: TestTree['models'][number]): TreeNode {
    const children = classes.map((testClass) => classNode(model, testClass))
    return {
      key: model,
      label: `${model} (${classes.length})`,
      leadingAction: runAction(`Run all ${classes.length} test class(es) in ${model}`, classes),
      startsOpen: true,
      children: () => children.map((create) => create()),
    }
  }

  function classNode(model: string, testClass: TestClass) {
    const { name: className, filePath } = testClass
    classPaths.set(className, [...(classPaths.get(className) ?? []), [model, filePath]])
    const children = testClass.methods.map(({ name: method, line, filePath: methodPath = filePath }) => {
      const key = methodKey({ className, method })
      const openMethod = (takesFocus: boolean) => open(methodPath, line ?? undefined, takesFocus, method)
      const createRow = withGlyph(key, [model, filePath], {
        key: method,
        label: method,
        tooltip: `${method}\n${line ? `${methodPath}:${line}` : methodPath}`,
        leadingAction: runAction(`Run ${className} (results focused on ${method})`, [testClass], method),
        open: openMethod,
      })
      return () => [createRow(), ...failureNodes(key, openMethod)]
    })
    return withGlyph(className, [model], {
      key: filePath,
      label: className,
      tooltip: `${className}\n${filePath}`,
      leadingAction: runAction(`Run ${className}`, [testClass]),
      startsOpen: true,
      isListItem: true,
      children: () => children.flatMap((create) => create()),
      onDoubleClick: () => open(filePath),
      keys: { Enter: () => open(filePath) },
    })
  }

  function failureNodes(key: string, openMethod: (takesFocus: boolean) => void): TreeNode[] {
    const message = messages.get(key)
    if (!message) return []
    return [
      {
        key: `${key} message`,
        label: shortMessage(message),
        tooltip: message,
        rowClass: 'tree-message test-message',
        open: openMethod,
      },
    ]
  }

  function runAction(tooltip: string, classes: TestClass[], method?: string) {
    return { icon: RUN_ICON, tooltip, run: () => run(classes, method) }
  }
}

function glyphOf(state: TestNodeState | undefined): Icon {
  return state ? testGlyphs[state] : NO_GLYPH
}
