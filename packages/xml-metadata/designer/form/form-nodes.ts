// Queries on the nodes of a form canvas.
import { ownText } from '../../form-structure'
import type { CanvasDocument, CanvasNode } from '../document'

export const FORM_DESIGN_NODE_ID = '$design'
export const DESIGN_TYPE = 'FormDesign'
export const DATA_SOURCE_TYPE = 'Table'
export const OPAQUE_TYPE = 'opaque'

/** Ids come from the page, so one like "constructor" must not find an inherited property. */
export function findNode({ nodes }: CanvasDocument, id: string | null): CanvasNode | undefined {
  return id !== null && Object.hasOwn(nodes, id) ? nodes[id] : undefined
}

/** Returns the document's own list of a node's children, or of the top-level controls for null. */
export function childIdsOf(document: CanvasDocument, parentId: string | null): string[] | undefined {
  return parentId === null ? document.rootIds : findNode(document, parentId)?.children
}

/** Returns the nodes with these ids, all of which are in the document. */
export function nodesWithIds({ nodes }: CanvasDocument, ids: string[]): CanvasNode[] {
  return ids.map((id) => nodes[id]!)
}

/** Returns the given nodes and their descendants in pre-order. */
export function collectSubtrees(
  document: CanvasDocument,
  ids: string[],
  into: CanvasNode[] = [],
): CanvasNode[] {
  for (const node of nodesWithIds(document, ids)) {
    into.push(node)
    collectSubtrees(document, node.children, into)
  }
  return into
}

export function controlsOf(document: CanvasDocument): CanvasNode[] {
  return collectSubtrees(document, document.rootIds)
}

export function designNodeOf(document: CanvasDocument): CanvasNode {
  return document.nodes[FORM_DESIGN_NODE_ID]!
}

export function dataSourcesOf(document: CanvasDocument): CanvasNode[] {
  return collectSubtrees(document, designNodeOf(document).children)
}

/** Whether a node is `rootId` itself or one of its descendants. */
export function isInSubtree(document: CanvasDocument, id: string | null, rootId: string): boolean {
  for (let node = findNode(document, id); node; node = findNode(document, node.parentId)) {
    if (node.id === rootId) return true
  }
  return false
}

/** Returns "" for a node without a name. */
export function nodeName({ properties, opaque }: CanvasNode): string {
  return typeof properties.Name === 'string' ? properties.Name : (ownText(opaque?.raw.Name) ?? '')
}

/** Identifies a node in messages. */
export function nodeLabel(node: CanvasNode): string {
  return nodeName(node) || node.id
}

/** Indexes nodes by their lower-case name. Of several with one name, the last wins. */
export function indexByName(
  nodes: CanvasNode[],
  index = new Map<string, CanvasNode>(),
): Map<string, CanvasNode> {
  for (const node of nodes) {
    const name = nodeName(node)
    if (name) index.set(name.toLowerCase(), node)
  }
  return index
}
