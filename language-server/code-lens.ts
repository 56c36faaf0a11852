import { isTestMethodName } from '@tarn-forge/metadata-index'
import type { Steps } from '@tarn-forge/metadata-index/steps'
import type { XppNode, XppTree } from '@tarn-forge/xpp-parser'
import type { CodeLens, Command, Range } from 'vscode-languageserver/node'
import { classAndBases } from './members'
import { findMethodReferences } from './references'
import type { VirtualXppDocument } from './virtual-document'
import type { WorkspaceIndex } from './workspace'

/** The data attached to a lens, which allows resolving it without its document. */
export interface CodeLensData {
  kind: 'references' | 'runTest'
  /** The name and position of the method. */
  name: string
  uri: string
  line: number
  character: number
  className: string | null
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

/** Returns lenses for the method regions of an AxClass document. */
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

/** Returns the command of a lens. While the index is incomplete the title is empty, to avoid a wrong count. */
export function* resolveCodeLensCommand(workspace: WorkspaceIndex, data: CodeLensData): Steps<Command> {
  if (data.kind === 'runTest') return runTestCommand(data)
  if (!workspace.complete) return referencesCommand(data, '')
  const options = { near: data.uri, isCount: true, declaredIn: data.className }
  const { locations, truncated } = yield* findMethodReferences(workspace, data.name, options, 'none')
  const count = truncated ? `${locations.length}+` : locations.length
  return referencesCommand(data, count === 1 ? '1 reference' : `${count} references`)
}

/** May return a false negative while a base class is not indexed yet, but never a false positive. */
function isSysTestCaseDescendant(baseClass: string | null, workspace: WorkspaceIndex | null): boolean {
  for (const name of classAndBases(workspace, baseClass))
    if (name.toLowerCase() === 'systestcase') return true
  return false
}

interface LensMethod {
  name: string
  /** The range of the method name in the document. */
  range: Range
  hasTestAttribute: boolean
}

function methodsIn(tree: XppTree, rangeInDocument: (name: XppNode) => Range | null): LensMethod[] {
  return [...tree.root.descendants('method_declaration')].flatMap((method) => {
    const name = method.field('name')
    const range = name && !name.isMissing && rangeInDocument(name)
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
  const [first] = tree.root.descendants('class_declaration', 'interface_declaration')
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
    const references: CodeLensData = { kind: 'references', name, uri, ...range.start, className }
    // Leave out the command, so that the editor resolves the lens, and references are counted, only when it is
    // visible.
    const lenses: CodeLens[] = [{ range, data: references }]
    if (hasTestAttribute || (isTestClass && isTestMethodName(name))) {
      const runTest: CodeLensData = { ...references, kind: 'runTest' }
      lenses.push({ range, command: runTestCommand(runTest), data: runTest })
    }
    return lenses
  })
}

function referencesCommand({ uri, line, character }: CodeLensData, title: string): Command {
  return { title, command: REFERENCES_COMMAND, arguments: [uri, { line, character }] }
}

function runTestCommand({ uri, line, character, className, name }: CodeLensData): Command {
  return {
    title: RUN_TEST_TITLE,
    command: RUN_TEST_COMMAND,
    arguments: [uri, { line, character }, className, name],
  }
}

function rangeOf({ start, end }: XppNode): Range {
  return { start, end }
}
