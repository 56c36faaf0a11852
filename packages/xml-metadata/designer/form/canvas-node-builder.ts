/*
 * Turns a form's tree of controls and data sources into the flat node map of a canvas document,
 * where nodes refer to each other by id. A builder walks each control depth-first, and every node
 * it makes is registered in the document and in its parent's child list, so a parent has to exist
 * before its children. Each node's XML properties are split into typed values for editing and a
 * raw remainder for writing back. The builder can also add an extension's nodes to a document,
 * marked with their origin.
 */
import { childOrder } from '../../child-order'
import { isChildTag, type XmlNode } from '../../object-tree'
import { bagToRawValue, rawToBagValue } from '../designer-values'
import {
  type CanvasDocument,
  type CanvasNode,
  createEmptyDocument,
  type DesignerMeta,
  NEUTRAL_GEOMETRY,
  type NodeGeometry,
  type PropertyBag,
} from '../document'
import { extensionSettingsOf, widgetOfControl } from './control-types'
import type { FormControlContract, FormDesignContract } from './form-control-tree'
import { childIdsOf, DATA_SOURCE_TYPE, FORM_DESIGN_NODE_ID, OPAQUE_TYPE } from './form-nodes'
import { descriptorsByKey, FORM_DESIGN_WIDGET, type FormWidget } from './form-widgets'
import type { WidgetRegistry } from './widget-registry'

/** Each method adds its nodes at the end of the parent's children and returns the topmost one. */
export interface CanvasNodeBuilder {
  controlToNodes(control: FormControlContract, parentId: string | null): CanvasNode
  dataSourceToNode(dataSource: FormControlContract): CanvasNode
}

export function axFormToCanvas(
  tree: FormDesignContract,
  meta: DesignerMeta,
  registry: WidgetRegistry,
): CanvasDocument {
  const document = createEmptyDocument(meta)
  // The design node is set directly, not through the builder, so it appears in no child list. It
  // must come before the data sources, which are appended as its children; the top-level controls
  // have a null parent instead.
  document.nodes[FORM_DESIGN_NODE_ID] = createNode(FORM_DESIGN_NODE_ID, null, tree, FORM_DESIGN_WIDGET)
  const builder = createCanvasNodeBuilder(document, registry)
  for (const dataSource of tree.dataSources) builder.dataSourceToNode(dataSource)
  for (const control of tree.children) builder.controlToNodes(control, null)
  return document
}

/** Numbers the nodes in pre-order: "c0", "ds0", or with an extension "x<index>c0", "x<index>ds0". */
export function createCanvasNodeBuilder(
  document: CanvasDocument,
  registry: WidgetRegistry,
  extension?: { index: number; name: string },
): CanvasNodeBuilder {
  const prefix = extension ? `x${extension.index}` : ''
  // The counters belong to this builder and start at zero. A second builder on the same document
  // needs an extension index of its own, or its ids would replace existing nodes.
  let controlCount = 0
  let dataSourceCount = 0

  function append(node: CanvasNode): CanvasNode {
    if (extension) {
      node.origin = 'extension'
      node.sourceExtension = extension.name
    }
    document.nodes[node.id] = node
    // The parent must already be in the document, since its child list is looked up by id.
    childIdsOf(document, node.parentId)!.push(node.id)
    return node
  }

  function controlToNodes(control: FormControlContract, parentId: string | null): CanvasNode {
    const widget = widgetOfControl(registry, control)
    // The node takes its number and is appended before its children are visited. A control with
    // children A and B, where A has one child, gives c0, A as c1, A's child as c2 and B as c3.
    const node = append(createNode(`${prefix}c${controlCount++}`, parentId, control, widget))
    for (const child of control.children) controlToNodes(child, node.id)
    return node
  }

  function dataSourceToNode(dataSource: FormControlContract): CanvasNode {
    const id = `${prefix}ds${dataSourceCount++}`
    return append(createNode(id, FORM_DESIGN_NODE_ID, dataSource, registry.get(DATA_SOURCE_TYPE)))
  }

  return { controlToNodes, dataSourceToNode }
}

/**
 * A node is absolute only if both Left and Top are numbers; a missing size comes from the widget.
 * Left 10 and Top 20 with Width 50 and no Height give a box at 10, 20 that is 50 wide and has the
 * default height. With Left alone the result is the shared neutral geometry, and Left just stays
 * in the bag.
 */
export function geometryFromBag(bag: PropertyBag, { defaultSize }: FormWidget): NodeGeometry {
  const { Left: x, Top: y, Width, Height } = bag
  if (typeof x === 'number' && typeof y === 'number') {
    const width = typeof Width === 'number' ? Width : defaultSize.width
    const height = typeof Height === 'number' ? Height : defaultSize.height
    return { mode: 'absolute', bounds: { x, y, width, height } }
  }
  return NEUTRAL_GEOMETRY
}

function createNode(
  id: string,
  parentId: string | null,
  contract: FormControlContract,
  widget?: FormWidget,
): CanvasNode {
  // Without a widget, nothing is typed: the bag is empty and raw is the contract's own properties
  // object, not a copy.
  const { bag, raw } = widget
    ? splitTypedProperties(contract.properties, widget)
    : { bag: {}, raw: contract.properties }
  // This needs the raw map from the split, and its values replace those of the same key in the
  // bag. It runs before the geometry is read from the bag.
  if (widget) Object.assign(bag, extensionSettingsOf(widget.typeKey, raw))
  return {
    id,
    type: widget?.typeKey ?? OPAQUE_TYPE,
    parentId,
    children: [],
    geometry: widget ? geometryFromBag(bag, widget) : NEUTRAL_GEOMETRY,
    zIndex: 0,
    properties: bag,
    opaque: { originalType: contract.typeName, raw, ...orderIfUnlisted(contract) },
  }
}

function orderIfUnlisted({ typeName, properties }: FormControlContract): { order?: string[] } {
  // The type name is tried as a tag first and then as the type of a form control, where an unknown
  // type falls back to the order of the whole family.
  const listed = childOrder(typeName) ?? childOrder('AxFormControl', typeName)!
  const tags = Object.keys(properties).filter(isChildTag)
  // A single unlisted tag is enough to store all the tags, because its place can only be told from
  // its neighbours.
  return tags.every(listed.has) ? {} : { order: tags }
}

/**
 * A text that would be written back differently ("true", "007", a design property without its namespace) goes into
 * the bag and also stays in the raw map, so that it keeps its spelling for as long as its value is unchanged.
 */
function splitTypedProperties(properties: XmlNode, widget: FormWidget): { bag: PropertyBag; raw: XmlNode } {
  const descriptors = descriptorsByKey(widget)
  const bag: PropertyBag = {}
  const raw: XmlNode = {}
  for (const key in properties) {
    const entry = properties[key]
    const descriptor = descriptors.get(key)
    // Nested elements and repeated children are not strings, so they stay in the raw map even if a
    // descriptor has their key.
    if (descriptor && typeof entry === 'string') {
      const value = rawToBagValue(entry, descriptor)
      if (value !== undefined) {
        bag[key] = value
        // For a boolean written as Yes and No, "No" becomes false and is written back as "No", so
        // the bag alone is enough. "007" becomes 7 and would return as "7", so it is kept in raw
        // too. The design keeps every text in raw.
        if (widget !== FORM_DESIGN_WIDGET && bagToRawValue(value, descriptor) === entry) continue
      }
    }
    // A text that is no value of its kind, such as "abc" for a number, ends up only here and is
    // not lost.
    raw[key] = entry
  }
  return { bag, raw }
}
