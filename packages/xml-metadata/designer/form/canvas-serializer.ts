import { type FormStructureNode, ownText, readProperties, structureTypeName } from '../../form-structure'
import { isNode, type XmlNode } from '../../object-tree'
import { bagToRawValue, rawToBagValue } from '../designer-values'
import { BOUNDS_KEYS, type CanvasDocument, type CanvasNode, type PropertyBag } from '../document'
import { createRawRecord, type RawRecord, withExtensionProperties } from './control-types'
import type { FormControlContract, FormDesignContract } from './form-control-tree'
import { DESIGN_TYPE, designNodeOf, nodesWithIds } from './form-nodes'
import { descriptorsByKey, type FormWidget } from './form-widgets'
import type { WidgetRegistry } from './widget-registry'

export function canvasToAxForm(document: CanvasDocument, registry: WidgetRegistry): FormDesignContract {
  const toContracts = (ids: string[]) => nodesWithIds(document, ids).map(toContract)
  function toContract(node: CanvasNode): FormControlContract {
    const properties = nodeElement(node, registry)
    return {
      typeName: rawRecordOf(node).originalType,
      name: ownText(properties.Name),
      properties,
      children: toContracts(node.children),
    }
  }
  const design = toContract(designNodeOf(document))
  return {
    ...design,
    name: document.meta.targetElementName || undefined,
    dataSources: design.children,
    children: toContracts(document.rootIds),
  }
}

/** Returns the tree that pattern checks and the wireframe read. It has no data sources. */
export function canvasToFormStructure(document: CanvasDocument, registry: WidgetRegistry): FormStructureNode {
  function toStructure(node: CanvasNode, childIds: string[]): FormStructureNode {
    const { originalType, raw } = rawRecordOf(node)
    const properties = nodeTexts(node, registry)
    return {
      typeName: structureTypeName(originalType, raw),
      name: properties.Name,
      properties,
      children: nodesWithIds(document, childIds).map((child) => toStructure(child, child.children)),
    }
  }
  const name = document.meta.targetElementName || 'Design'
  return { ...toStructure(designNodeOf(document), document.rootIds), name }
}

/** Returns the XML of a node without its children, as a save would write it. */
export function nodeElement(node: CanvasNode, registry: WidgetRegistry): XmlNode {
  return withExtensionProperties(node, nodeToRawProperties(node, registry))
}

/** Returns the texts of a node's simple properties, as a save would write them. */
export function nodeTexts(node: CanvasNode, registry: WidgetRegistry): Record<string, string> {
  return readProperties(nodeToRawProperties(node, registry))
}

function rawRecordOf(node: CanvasNode): RawRecord {
  return node.opaque ?? createRawRecord(node.type)
}

/** Merges the bag into the raw map. A stored text stays as it is unless its value was changed or cleared. */
function nodeToRawProperties(node: CanvasNode, registry: WidgetRegistry): XmlNode {
  const { raw, order } = rawRecordOf(node)
  const widget = registry.get(node.type)
  if (!widget) return raw
  const descriptors = descriptorsByKey(widget)
  const bag = bagWithBounds(node, widget)
  const element: XmlNode = {}
  for (const key in raw) {
    const entry = raw[key]
    const descriptor = descriptors.get(key)
    const isOutdated =
      descriptor && typeof entry === 'string' && rawToBagValue(entry, descriptor) !== bag[key]
    if (!isOutdated) element[key] = entry
  }
  for (const [key, value] of Object.entries(bag)) {
    const descriptor = descriptors.get(key)
    if (!descriptor || typeof element[key] === 'string') continue
    // An element with attributes stays in the raw map, so an empty text in the bag means that it was cleared.
    if (value === '' && isNode(raw[key])) {
      delete element[key]
      continue
    }
    const text = bagToRawValue(value, descriptor)
    // The design's children have to leave the form's default namespace.
    element[key] = node.type === DESIGN_TYPE ? { '@_xmlns': '', '#text': text } : text
  }
  const stored = order?.flatMap((tag) => (tag in element ? [[tag, element[tag]]] : []))
  return stored ? { ...Object.fromEntries(stored), ...element } : element
}

/** An absolute geometry overrides the bag. A size that is only the widget's default isn't written. */
function bagWithBounds({ properties, geometry }: CanvasNode, { defaultSize }: FormWidget): PropertyBag {
  if (geometry.mode !== 'absolute') return properties
  const defaults: PropertyBag = defaultSize
  const bag = { ...properties }
  for (const [key, side] of Object.entries(BOUNDS_KEYS)) {
    if (key in bag || geometry.bounds[side] !== defaults[side]) bag[key] = geometry.bounds[side]
  }
  return bag
}
