/*
 * Checks the form of a session and returns what it finds as one list of issues. The checks are
 * mostly generators that walk the controls or the data sources, and their results are joined in a
 * fixed order. Wrong names and placements are errors, while dangling references, missing tables
 * and unknown values are warnings. Pattern issues keep the severity of their diagnostic.
 */
import type { CanvasNode } from '../document'
import type { DesignerIssue } from '../issues'
import { IDENTIFIER_PATTERN } from '../names'
import { valuesOf } from './control-types'
import type { FormDesignerSession } from './form-designer-session'
import {
  controlsOf,
  dataSourcesOf,
  designNodeOf,
  FORM_DESIGN_NODE_ID,
  findNode,
  indexByName,
  nodeLabel,
  nodeName,
  OPAQUE_TYPE,
} from './form-nodes'
import { partNames, requiredDataSources } from './form-references'
import { explicitValue, formPatternState } from './form-views'
import { QUICK_FILTER_TYPE } from './quick-filters'
import { containerAccepts } from './widget-registry'

/** Checks the nodes in document order, so that the issues depend only on the form and not on how it was edited. */
export function validateFormDesigner(session: FormDesignerSession): DesignerIssue[] {
  // Controls and data sources are kept apart because each has its own set of names. A control may
  // be called Cust next to a data source Cust.
  const controls = controlsOf(session.document)
  const dataSources = dataSourcesOf(session.document)
  return [
    ...checkNames(controls, 'control'),
    ...checkNames(dataSources, 'data source'),
    ...checkPlacement(session, controls),
    // An extension's controls are bound to the data sources of its form, which isn't loaded with it.
    ...(session.extensionDocument
      ? []
      : [...checkDataSourceReferences(session, controls, dataSources), ...checkQuickFilters(controls)]),
    ...checkTables(dataSources),
    ...checkValues(session, [designNodeOf(session.document), ...controls]),
    ...checkPattern(session, controls),
  ]
}

/**
 * Reports the second and later holders of a name, not the first. For A and a, in this order, the
 * issue is on a.
 */
function* checkNames(nodes: CanvasNode[], noun: string): Generator<DesignerIssue> {
  const seen = new Set<string>()
  for (const node of nodes) {
    const name = nodeName(node)
    // Nodes without a name are passed over, so two of them don't count as duplicates.
    if (name === '') continue
    const lowerCaseName = name.toLowerCase()
    // Opaque nodes are exempt from the identifier rule but still take part in the search for
    // duplicates. An invalid name isn't remembered, so its repetition is reported as invalid and
    // not as a duplicate.
    if (node.type !== OPAQUE_TYPE && !IDENTIFIER_PATTERN.test(name)) {
      yield nameError(node, 'invalid-control-name', `Control name "${name}" is not a valid X++ identifier.`)
    } else if (seen.has(lowerCaseName)) {
      yield nameError(node, 'duplicate-control-name', `Duplicate ${noun} name "${name}".`)
    } else seen.add(lowerCaseName)
  }
}

function nameError(node: CanvasNode, code: string, message: string): DesignerIssue {
  return { severity: 'error', code, message, nodeId: node.id, propertyKey: 'Name' }
}

function* checkPlacement(
  { document, registry }: FormDesignerSession,
  controls: CanvasNode[],
): Generator<DesignerIssue> {
  for (const node of controls) {
    const parent = findNode(document, node.parentId)
    // Top-level controls have no parent and therefore no container rule. Opaque nodes have no
    // usable type to compare on either side.
    if (!parent || parent.type === OPAQUE_TYPE || node.type === OPAQUE_TYPE) continue
    // The containers' lists name typed controls only, and files have quick filters wherever there is room.
    if (node.type === QUICK_FILTER_TYPE) continue
    const maximum = registry.get(parent.type)?.container.maxChildren
    if (!containerAccepts(registry, parent.type, node.type)) {
      yield placementError(node, `"${parent.type}" does not accept "${node.type}" children.`)
    } else if (maximum !== undefined && parent.children.length > maximum) {
      // The issue is placed on the parent, since no single child is the one too many.
      yield placementError(parent, `"${parent.type}" exceeds its maximum of ${maximum} children.`)
    }
  }
}

function placementError(node: CanvasNode, message: string): DesignerIssue {
  return { severity: 'error', code: 'container-rule-violation', message, nodeId: node.id }
}

function* checkDataSourceReferences(
  { extensions }: FormDesignerSession,
  controls: CanvasNode[],
  dataSources: CanvasNode[],
): Generator<DesignerIssue> {
  // Besides the data sources themselves, the names nested in them and those that extensions refer
  // to are valid targets.
  const names = [...dataSources.flatMap(partNames), ...extensions.flatMap((one) => one.referencedDataSources)]
  const known = new Set(names.map((name) => name.toLowerCase()))
  // Data sources can refer to other data sources, so they are checked along with the controls.
  for (const node of [...controls, ...dataSources]) {
    for (const { key, name } of requiredDataSources(node)) {
      if (known.has(name.toLowerCase())) continue
      yield {
        severity: 'warning',
        code: 'dangling-datasource-reference',
        message: `"${nodeLabel(node)}" references data source "${name}", which does not exist on the form.`,
        nodeId: node.id,
        propertyKey: key,
      }
    }
  }
}

function* checkQuickFilters(controls: CanvasNode[]): Generator<DesignerIssue> {
  const known = indexByName(controls)
  for (const node of controls) {
    const { id: nodeId, type, properties } = node
    if (type !== QUICK_FILTER_TYPE) continue
    // Both properties name another control of the form. An empty or absent one is no reference and
    // is skipped.
    for (const propertyKey of ['TargetControl', 'DefaultColumn']) {
      const name = `${properties[propertyKey] ?? ''}`
      if (!name || known.has(name.toLowerCase())) continue
      const message = `"${nodeLabel(node)}" references control "${name}", which does not exist on the form.`
      yield { severity: 'warning', code: 'dangling-control-reference', message, nodeId, propertyKey }
    }
  }
}

function* checkTables(dataSources: CanvasNode[]): Generator<DesignerIssue> {
  for (const node of dataSources) {
    // An empty table name counts as missing too.
    if (node.properties.Table) continue
    const message = `Data source "${nodeLabel(node)}" has no table.`
    yield { severity: 'warning', code: 'missing-table', message, nodeId: node.id, propertyKey: 'Table' }
  }
}

function* checkValues({ registry }: FormDesignerSession, nodes: CanvasNode[]): Generator<DesignerIssue> {
  for (const node of nodes) {
    // Nodes that come from an extension get no widget here and so have no properties to check.
    const widget = node.origin === 'extension' ? undefined : registry.get(node.type)
    for (const property of widget?.properties ?? []) {
      const value = property.values && explicitValue(node, property)
      // Only a list that lacks the value gives false and leads to an issue. When valuesOf returns
      // no list, the result is undefined and the value passes. The value is turned into text first
      // because the lists hold strings.
      if (!value || valuesOf(node, property)?.includes(`${value}`) !== false) continue
      yield {
        severity: 'warning',
        code: 'unknown-value',
        message: `"${nodeLabel(node)}" has an unknown value for ${property.label}: "${value}".`,
        nodeId: node.id,
        propertyKey: property.key,
      }
    }
  }
}

function checkPattern(session: FormDesignerSession, controls: CanvasNode[]): DesignerIssue[] {
  // Filled on the first diagnostic that needs it and shared by the rest, so a form without such
  // diagnostics pays nothing.
  let byName: Map<string, CanvasNode> | undefined
  return formPatternState(session).diagnostics.map(({ severity, code, message, nodeName, nodePath }) => {
    // A path with a slash leads to a control below the design, which is looked up by its
    // lower-case name. If it isn't found, the issue has no node id. A path without a slash means
    // the design node.
    const nodeId = nodePath.includes('/')
      ? (byName ??= indexByName(controls)).get(nodeName.toLowerCase())?.id
      : FORM_DESIGN_NODE_ID
    return { severity, code, message, nodeId }
  })
}
