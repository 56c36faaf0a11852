/*
 * Compares a form's node tree with the rules of one pattern and turns each violation into a
 * diagnostic. A rule looks either at a property of the root or at the descendants that match its
 * query; each violation then gets the severity and code of its rule, and the view model adds
 * counts by severity. Separately, the keys that a pattern hides for a control type can be looked
 * up and then filtered out of an inspector, which is copied rather than changed.
 */
import { displayNameOf, type FormStructureNode } from '../../form-structure'
import type { PatternDiagnostic, PatternSummary } from '../form-records'
import type { DesignerInspector } from '../inspector'
import type { ControlQuery, FormPattern, PatternRule } from './form-patterns'

export interface PatternDiagnosticsViewModel {
  patternId: string
  patternVersion: string
  entries: PatternDiagnostic[]
  summary: PatternSummary
}

/**
 * An omitted `typeName` accepts every type, so an empty query matches any node. Property texts
 * must be equal to the letter, including case.
 */
export function matchControl(node: FormStructureNode, { typeName, propertyEquals }: ControlQuery): boolean {
  const hasType = Array.isArray(typeName)
    ? typeName.includes(node.typeName)
    : typeName === undefined || typeName === node.typeName
  return hasType && Object.entries(propertyEquals ?? {}).every(([key, text]) => node.properties[key] === text)
}

/** Returns the diagnostics in rule order, and those of one rule in document order. */
export function validateFormPattern(pattern: FormPattern, root: FormStructureNode): PatternDiagnostic[] {
  // The violation is spread last so that its own message, if it has one, replaces that of the
  // rule.
  return pattern.rules.flatMap((rule) =>
    findViolations(rule, root).map((violation) => ({
      severity: rule.severity,
      code: rule.code,
      patternId: pattern.id,
      message: rule.message,
      ...violation,
    })),
  )
}

export function buildPatternDiagnosticsViewModel(
  pattern: FormPattern,
  root: FormStructureNode,
): PatternDiagnosticsViewModel {
  const entries = validateFormPattern(pattern, root)
  const count = (severity: PatternRule['severity']) =>
    entries.filter((entry) => entry.severity === severity).length
  return {
    patternId: pattern.id,
    patternVersion: pattern.version,
    entries,
    summary: { errors: count('error'), warnings: count('warning'), infos: count('info') },
  }
}

/** `controlType` is "design" for the form design, otherwise a widget's type key. */
export function hiddenPropertyKeys(pattern: FormPattern, controlType: string): string[] {
  const entries = pattern.hiddenProperties.filter((entry) => entry.controlType === controlType)
  return [...new Set(entries.flatMap(({ hiddenKeys }) => hiddenKeys))]
}

export function filterInspectorForPattern(
  inspector: DesignerInspector,
  hiddenKeys: string[],
): DesignerInspector {
  const sections = inspector.sections.map((section) => ({
    ...section,
    rows: section.rows.filter(({ property }) => !hiddenKeys.includes(property.key)),
  }))
  // A section whose rows are all hidden is dropped, so no bare title remains.
  return { ...inspector, sections: sections.filter(({ rows }) => rows.length > 0) }
}

type Violation = Pick<PatternDiagnostic, 'nodeName' | 'nodePath'> & { message?: string }

function findViolations(rule: PatternRule, root: FormStructureNode): Violation[] {
  const atRoot = [{ nodeName: displayNameOf(root), nodePath: displayNameOf(root) }]
  if (rule.kind === 'property-equals') return root.properties[rule.property] === rule.value ? [] : atRoot
  const matches = findDescendants(root, rule.query ?? {})
  if (rule.kind === 'disallowed') return matches
  // Missing controls have no node to point at, so the root is reported once, however many are
  // missing.
  if (matches.length < (rule.min ?? 0)) return atRoot
  if (rule.max === undefined) return []
  const message = `${rule.message} (found ${matches.length}, at most ${rule.max} allowed)`
  // The first `max` matches in document order pass. With `max` 1 and three matches, the second and
  // third are reported, both with "found 3, at most 1 allowed".
  return matches.slice(rule.max).map((match) => ({ ...match, message }))
}

function findDescendants(root: FormStructureNode, query: ControlQuery): Violation[] {
  const matches: Violation[] = []
  const visit = (parent: FormStructureNode, parentPath: string) => {
    for (const node of parent.children) {
      const nodeName = displayNameOf(node)
      // A node is added before its descendants are visited, which gives document order. The root
      // itself is not tested.
      if (matchControl(node, query)) matches.push({ nodeName, nodePath: `${parentPath}/${nodeName}` })
      if (node.children.length > 0) visit(node, `${parentPath}/${nodeName}`)
    }
  }
  visit(root, displayNameOf(root))
  return matches
}
