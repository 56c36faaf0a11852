/*
 * Applies an extension's delta to a form canvas, and can later take it out again for saving. The
 * merge records in its report the value that each changed property had before, and added nodes are
 * told apart by their origin. `baseOnlyDocument` relies on both: it drops the nodes of extension
 * origin and puts the recorded values back. A part that can't be merged becomes a note, and the
 * rest goes on.
 */
import { refuse } from '@tarn-forge/common/ipc-result'
import { rawToBagValue } from '../designer-values'
import type { CanvasDocument, CanvasNode, PropertyValue } from '../document'
import { accept, type DesignerResult } from '../result'
import { createCanvasNodeBuilder } from './canvas-node-builder'
import type { FormExtensionDelta, NodeModification, PropertyModification } from './form-extension-delta'
import { collectSubtrees, controlsOf, dataSourcesOf, designNodeOf, indexByName } from './form-nodes'
import { descriptorsByKey } from './form-widgets'
import type { WidgetRegistry } from './widget-registry'

/** By node id and key, the value from before an extension changed it. Undefined means that the key was unset. */
export type BaseValues = Record<string, Record<string, PropertyValue | undefined>>

export interface FormExtensionMergeReport {
  extension: string
  /**
   * Counts an added control together with its descendants.
   */
  addedNodes: number
  /**
   * Counts a node once however many of its properties changed, and not at all if every change was
   * refused.
   */
  modifiedNodes: number
  /** Notes on everything that was not merged. */
  skipped: string[]
  baseValues: BaseValues
  referencedDataSources: string[]
}

/**
 * The notes are copied because the merge appends to them, which would otherwise change the delta.
 */
export function createMergeReport(extension: string, skipped: string[]): FormExtensionMergeReport {
  return {
    extension,
    addedNodes: 0,
    modifiedNodes: 0,
    skipped: [...skipped],
    baseValues: {},
    referencedDataSources: [],
  }
}

/** Changes the document in place. Modifications come before additions, so they never target the extension's own nodes. */
export function mergeFormExtensionIntoCanvas(
  document: CanvasDocument,
  delta: FormExtensionDelta,
  registry: WidgetRegistry,
  extensionIndex: number,
): FormExtensionMergeReport {
  const report = createMergeReport(delta.name, delta.skipped)
  report.referencedDataSources = delta.referencedDataSources
  const note = (text: string) => report.skipped.push(`${delta.name}: ${text}`)
  // The lists are reversed so that the first node of a name is the target.
  const controls = indexByName(controlsOf(document).reverse())
  const dataSources = indexByName(dataSourcesOf(document).reverse())

  // Applies what it can: a refused modification leaves a note and the next one is still tried.
  function modify(node: CanvasNode, label: string, modifications: PropertyModification[]) {
    for (const modification of modifications) {
      const { key } = modification
      const converted = convertModification(registry, node, label, modification)
      if (!converted.ok) {
        note(converted.reason)
        continue
      }
      // Must come before the assignment below. The stored values are spread last, so the first one
      // recorded stays: if a width of 1 is set to 2 and then to 3, the second pass offers 2 but 1
      // remains.
      report.baseValues[node.id] = { [key]: node.properties[key], ...report.baseValues[node.id] }
      node.properties[key] = converted.value
      // The set keeps a key from being listed twice when several modifications or extensions
      // change it.
      node.extensionProperties = [...new Set(node.extensionProperties).add(key)]
    }
  }

  function modifyByName(nodes: Map<string, CanvasNode>, noun: string, modifications: NodeModification[]) {
    for (const { targetName, properties } of modifications) {
      const node = nodes.get(targetName.toLowerCase())
      if (node) modify(node, targetName, properties)
      else note(`${noun} "${targetName}" not found on the form`)
    }
  }

  modify(designNodeOf(document), 'the form design', delta.designMods)
  modifyByName(controls, 'modification target', delta.controlMods)
  modifyByName(dataSources, 'data source', delta.dataSourceMods)
  report.modifiedNodes = Object.keys(report.baseValues).length

  const builder = createCanvasNodeBuilder(document, registry, { index: extensionIndex, name: delta.name })
  for (const dataSource of delta.addedDataSources) builder.dataSourceToNode(dataSource)
  report.addedNodes = delta.addedDataSources.length
  for (const { control, parentName } of delta.addedControls) {
    // Null means the top level, an id means a parent that was found, and undefined means that the
    // name is unknown.
    const parentId = parentName === undefined ? null : controls.get(parentName.toLowerCase())?.id
    if (parentId === undefined) {
      note(`parent "${parentName}" of "${control.name || '?'}" not found on the form`)
      // The control's whole subtree is left out with it, since no nodes have been built yet.
      continue
    }
    const added = collectSubtrees(document, [builder.controlToNodes(control, parentId).id])
    // Lets a later control in the list go under one that was just added. If the new control shares
    // its name with an existing one, the name leads to the new one from here on.
    indexByName(added, controls)
    report.addedNodes += added.length
  }
  return report
}

/** Returns a copy without anything that came from an extension, except for values that the user has replaced since. */
export function baseOnlyDocument(
  document: CanvasDocument,
  baseValues: BaseValues,
  userChangedKeys: ReadonlyMap<string, ReadonlySet<string>>,
): CanvasDocument {
  const isBase = (id: string) => document.nodes[id]?.origin !== 'extension'
  const nodes: CanvasDocument['nodes'] = {}
  // Takes `origin` and `extensionProperties` off the copy, as both only matter while extensions
  // are merged in.
  for (const [id, { origin, extensionProperties: _keys, ...node }] of Object.entries(document.nodes)) {
    if (origin === 'extension') continue
    // The nodes still belong to the open session, so the values are restored in a copy.
    const properties = { ...node.properties }
    for (const [key, value] of Object.entries(baseValues[id] ?? {})) {
      // If the form has "A", the extension set "B" and the user then set "C", "C" is saved.
      // Without the user's edit it is "A".
      if (userChangedKeys.get(id)?.has(key)) continue
      // The key was unset before the merge, so it is removed and not kept with an undefined value.
      if (value === undefined) delete properties[key]
      else properties[key] = value
    }
    // Ids of dropped nodes have to go from the child lists too, because `nodesWithIds` expects
    // each id to be in the document.
    nodes[id] = { ...node, properties, children: node.children.filter(isBase) }
  }
  return { ...document, nodes, rootIds: document.rootIds.filter(isBase) }
}

function convertModification(
  registry: WidgetRegistry,
  node: CanvasNode,
  label: string,
  { key, value: text }: PropertyModification,
): DesignerResult<PropertyValue> {
  // A rename would also make the name indexes wrong, since the merge builds them before it applies
  // any modification.
  if (key === 'Name') return refuse(`renaming "${label}" via an extension is not supported`)
  const widget = registry.get(node.type)
  if (!widget)
    return refuse(`property "${key}" on opaque control "${label}" is not merged (opaque nodes are raw XML)`)
  const descriptor = descriptorsByKey(widget).get(key)
  if (!descriptor)
    return refuse(`property "${key}" on "${label}" has no descriptor for a "${node.type}" node`)
  const value = rawToBagValue(text, descriptor)
  // Compares with undefined so that false, 0 and "" count as converted values.
  return value === undefined
    ? refuse(`value "${text}" of "${label}.${key}" does not map to the descriptor kind`)
    : accept(value)
}
