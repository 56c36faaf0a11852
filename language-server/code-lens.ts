import { isTestMethodName } from '@tarn-forge/metadata-index'
import type { XppNode, XppTree } from '@tarn-forge/xpp-parser'
import type { CodeLens, Command, Range } from 'vscode-languageserver/node'
import { classAndBases } from './definition'
import { findReferencesIndexed } from './references'
import type { VirtualXppDocument } from './virtual-document'
import type { WorkspaceIndex } from './workspace'

/** What a lens carries, so that it can be resolved without its document. */
export interface CodeLensData {
  kind: 'references' | 'runTest'
  /** The method's name, and where it begins. */
  name: string
  uri: string
  line: number
  character: number
  /** The class to run; only run-test lenses have it. */
  className?: string | null
}

const REFERENCES_COMMAND = 'xpp.referencesFor'
const RUN_TEST_COMMAND = 'xpp.runTest'
const RUN_TEST_TITLE = '▶ Run test'
const TEST_ATTRIBUTE_RE = /\bSysTestMethod(Attribute)?\b/i

export function computeXppCodeLenses(
  tree: XppTree,
  uri: string,
  workspace: WorkspaceIndex | null,
): CodeLens[] {
  return emitLenses(methodsIn(tree, rangeOf), classIn(tree), uri, workspace)
}

/** Of an AxClass document, the methods with sections of their own get lenses. */
export function computeAxClassCodeLenses(
  document: VirtualXppDocument,
  uri: string,
  workspace: WorkspaceIndex | null,
): CodeLens[] {
  const methods: LensMethod[] = []
  let ownClass: XppNode | undefined
  for (const parsed of document.regions) {
    if (parsed.region.kind === 'declaration') ownClass = classIn(parsed.tree) ?? ownClass
    else methods.push(...methodsIn(parsed.tree, (name) => document.mapRangeToXml(parsed, name)))
  }
  return emitLenses(methods, ownClass, uri, workspace)
}

/** The command with its count. An index that is still being built gives no title, rather than a wrong number. */
export function resolveCodeLensCommand(workspace: WorkspaceIndex | null, data: CodeLensData): Command {
  if (data.kind === 'runTest') return runTestCommand(data)
  if (!workspace?.complete) return referencesCommand(data, '')
  const { locations, truncated } = findReferencesIndexed(workspace, data.name)
  const count = truncated ? `${locations.length}+` : locations.length
  return referencesCommand(data, count === 1 ? '1 reference' : `${count} references`)
}

/** While the index lacks a class of the chain, a test may go unnoticed; none is shown wrongly. */
function isSysTestCaseDescendant(baseClass: string | null, workspace: WorkspaceIndex | null): boolean {
  for (const name of classAndBases(workspace, baseClass))
    if (name.toLowerCase() === 'systestcase') return true
  return false
}

interface LensMethod {
  name: string
  /** Where the name stands in the document. */
  range: Range
  hasTestAttribute: boolean
}

function methodsIn(tree: XppTree, placeOf: (name: XppNode) => Range | null): LensMethod[] {
  return [...tree.root.descendants('method_declaration')].flatMap((method) => {
    const name = method.field('name')
    const range = name && !name.isMissing && placeOf(name)
    if (!range) return []
    const attributes = method.childrenOfType('attribute')
    return {
      name: name.text,
      range,
      hasTestAttribute: attributes.some(({ text }) => TEST_ATTRIBUTE_RE.test(text)),
    }
  })
}

function classIn(tree: XppTree): XppNode | undefined {
  const [first] = tree.root.descendants('class_declaration')
  return first
}

function emitLenses(
  methods: LensMethod[],
  ownClass: XppNode | undefined,
  uri: string,
  workspace: WorkspaceIndex | null,
): CodeLens[] {
  const className = ownClass?.field('name')?.text ?? null
  const isTestClass = isSysTestCaseDescendant(ownClass?.field('superclass')?.text ?? null, workspace)
  return methods.flatMap(({ name, range, hasTestAttribute }) => {
    const references: CodeLensData = { kind: 'references', name, uri, ...range.start }
    // Editors resolve a lens only as long as it has no command; counting waits until one is in view.
    const lenses: CodeLens[] = [{ range, data: references }]
    if (hasTestAttribute || (isTestClass && isTestMethodName(name))) {
      const runTest: CodeLensData = { ...references, kind: 'runTest', className }
      lenses.push({ range, command: runTestCommand(runTest), data: runTest })
    }
    return lenses
  })
}

function referencesCommand({ uri, line, character }: CodeLensData, title: string): Command {
  return { title, command: REFERENCES_COMMAND, arguments: [uri, { line, character }] }
}

function runTestCommand({ uri, line, character, className = null, name }: CodeLensData): Command {
  return {
    title: RUN_TEST_TITLE,
    command: RUN_TEST_COMMAND,
    arguments: [uri, { line, character }, className, name],
  }
}

function rangeOf({ start, end }: XppNode): Range {
  return { start, end }
}
