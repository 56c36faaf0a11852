import { readSubscription } from '@tarn-forge/metadata-index/xpp-header'
import type { XppNode, XppTree } from '@tarn-forge/xpp-parser'
import type { Range } from 'vscode-languageserver/node'
import { MAX_DIAGNOSTICS } from './analyze'
import { SHELL_NAME } from './cdata'

export type Severity = 'error' | 'warning' | 'information' | 'hint'

export interface BestPracticeFinding extends Range {
  message: string
  severity: Severity
  code: string
}

interface Rule {
  code: string
  severity: Severity
}

const RULE_USE_LABELS: Rule = { code: 'use-labels', severity: 'warning' }
const RULE_COC_MISSING_NEXT: Rule = { code: 'coc-missing-next', severity: 'warning' }
const RULE_NAMING_CONVENTION: Rule = { code: 'naming-convention', severity: 'warning' }

export const RULE_ONE_METHOD: Rule = { code: 'one-method-per-source', severity: 'warning' }

const DIAG_FUNCTIONS = new Set(['info', 'warning', 'error'])

/** Whether a type that the class extends or implements has a method with this name. Undefined without an index. */
export type IsPrescribed = (method: string, type: XppNode) => boolean | undefined

/** The section of an element file that a tree was parsed from. */
interface Section {
  kind: 'declaration' | 'method'
  /** The element's class, from its declaration. */
  ownType: XppNode | undefined
}

/** Returns the findings of all rules, grouped by rule and in source order within each. Their number is limited. */
export function bestPracticeDiagnostics(
  tree: XppTree,
  isPrescribed: IsPrescribed = () => false,
  section?: Section,
): BestPracticeFinding[] {
  const findings: BestPracticeFinding[] = []
  for (const check of [checkOneMethod, checkLabels, checkMissingNext, checkNaming]) {
    for (const found of check(tree, isPrescribed, section))
      if (findings.push(found) === MAX_DIAGNOSTICS) return findings
  }
  return findings
}

/** An element file has one method in each `<Source>`; all others are unknown outside it. */
function* checkOneMethod(
  tree: XppTree,
  _isPrescribed: IsPrescribed,
  section?: Section,
): Generator<BestPracticeFinding> {
  if (section?.kind === 'declaration') {
    for (const method of tree.root.descendants('method_declaration')) {
      const name = method.field('name')
      if (!name || name.isMissing) continue
      yield finding(
        RULE_ONE_METHOD,
        name,
        `Method '${name.text}' is unknown in <Declaration>; it needs a <Method> in <Methods>`,
      )
    }
    return
  }
  const [shell] = tree.root.childrenOfType('class_declaration')
  if (shell?.field('name')?.text !== SHELL_NAME) return
  const methods = [...shell.descendants('method_declaration')]
  for (const name of methods.slice(1).map((method) => method.field('name'))) {
    if (!name || name.isMissing) continue
    yield finding(
      RULE_ONE_METHOD,
      name,
      `Method '${name.text}' needs a <Method> of its own; only the first method of a <Source> is known`,
    )
  }
}

function* checkLabels(tree: XppTree): Generator<BestPracticeFinding> {
  for (const call of tree.root.descendants('call_expression')) {
    const called = call.field('function')
    if (!called?.is('identifier') || !DIAG_FUNCTIONS.has(called.text)) continue
    const text = call.child('argument_list')?.namedChildren[0]
    // A label is itself written as a string: "@DemoFleet:Rented".
    if (!text?.is('string_literal') || /^["']@/.test(text.text)) continue
    yield finding(
      RULE_USE_LABELS,
      text,
      `Use a label (@Labels:Code) instead of a string literal in ${called.text}()`,
    )
  }
}

/** Only a method that the extended type has, too, is a wrapper; all others are new. */
function* checkMissingNext(
  tree: XppTree,
  isPrescribed: IsPrescribed,
  section?: Section,
): Generator<BestPracticeFinding> {
  if (section?.kind === 'declaration') return
  for (const type of tree.root.descendants('class_declaration')) {
    const owner = section?.ownType ?? type
    if (!owner.childrenOfType('attribute').some(({ text }) => text.includes('ExtensionOf('))) continue
    for (const method of type.descendants('method_declaration')) {
      const body = method.field('body')
      const name = method.field('name')?.text
      if (!body || !name || some(body.descendants('next_expression'), () => true)) continue
      if (!isPrescribed(name, owner)) continue
      yield finding(
        RULE_COC_MISSING_NEXT,
        method,
        `CoC method '${name}' never calls next — it breaks the chain for this method`,
      )
    }
  }
}

function* checkNaming(tree: XppTree, isPrescribed: IsPrescribed): Generator<BestPracticeFinding> {
  const declarations = tree.root.descendants(
    'class_declaration',
    'interface_declaration',
    'method_declaration',
  )
  for (const declaration of declarations) {
    const name = declaration.field('name')
    if (!name) continue
    if (declaration.is('method_declaration')) {
      // The name of an event handler begins with the name of what it subscribes to: CustTable_onInserted.
      const attributes = declaration.childrenOfType('attribute')
      const isHandler = attributes.some(({ text }) => readSubscription(text) !== null)
      const type = declaration.closest('class_declaration')
      if (/^[A-Z]/.test(name.text) && !isHandler && !(type && isPrescribed(name.text, type) !== false)) {
        yield finding(RULE_NAMING_CONVENTION, name, `Method '${name.text}' should be camelCase`)
      }
    } else if (/^[a-z]/.test(name.text)) {
      yield finding(RULE_NAMING_CONVENTION, name, `Type '${name.text}' should be PascalCase`)
    }
  }
}

function finding({ code, severity }: Rule, node: XppNode, message: string): BestPracticeFinding {
  return { start: node.start, end: node.end, message, severity, code }
}

function some(nodes: Iterable<XppNode>, predicate: (node: XppNode) => boolean): boolean {
  for (const node of nodes) if (predicate(node)) return true
  return false
}
