import { type AnyDesignerSession, siblingIdsOf } from '@tarn-forge/xml-metadata/designer/node-identity'

/** Where a node is among its siblings. */
export interface NodePlace {
  parentId: string | null
  /** The sibling before it, if there is one. */
  after?: string
}

export function nodePlaceOf(session: AnyDesignerSession, nodeId: string): NodePlace | undefined {
  const parentId = session.kind === 'form' ? session.document.nodes[nodeId]?.parentId : null
  if (parentId === undefined) return undefined
  const siblings = siblingIdsOf(session, parentId)
  return { parentId, after: siblings[siblings.indexOf(nodeId) - 1] }
}

/** Returns the index that moves or adds the node to the place. */
export function indexAt(session: AnyDesignerSession, { parentId, after }: NodePlace, nodeId: string): number {
  const others = siblingIdsOf(session, parentId).filter((id) => id !== nodeId)
  return after === undefined ? 0 : others.indexOf(after) + 1 || others.length
}
