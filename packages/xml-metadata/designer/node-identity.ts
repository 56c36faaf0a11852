// Lets the nodes of an element keep their ids when a later version of its file is opened.
import type { FormDesignerSession } from './form/form-designer-session'
import { childIdsOf, controlsOf, dataSourcesOf, findNode, nodeName } from './form/form-nodes'
import { isReferredTo } from './form/form-references'
import { explicitValue } from './form/form-views'
import { descriptorsByKey } from './form/form-widgets'
import { takeNodeId } from './session'
import { followField } from './structured/field-references'
import {
  listedNodes,
  locateNode,
  propertyValue,
  type StructuredDesignerSession,
} from './structured/structured-session'

export type AnyDesignerSession = StructuredDesignerSession | FormDesignerSession

/** Node ids, each with what identifies the node in every version of the file. */
export type NodeKeys = [nodeId: string, key: string][]

export function nodeKeysOf(session: AnyDesignerSession): NodeKeys {
  const counts = new Map<string, number>()
  /** Damaged files have several nodes of one name. */
  const distinguish = (key: string) => {
    const count = counts.get(key) ?? 0
    counts.set(key, count + 1)
    return `${key}:${count}`
  }
  if (session.kind !== 'form')
    return listedNodes(session).map(({ id, name }) => [id, distinguish(name.toLowerCase())])

  const { document } = session
  const keys = new Map<string, string>()
  const add = (plane: string, nodes: ReturnType<typeof controlsOf>) => {
    for (const node of nodes) {
      const { id, type, parentId, sourceExtension = '' } = node
      const name = nodeName(node).toLowerCase() || `${keys.get(parentId ?? '') ?? ''}/${type}`
      keys.set(id, distinguish(`${plane} ${sourceExtension} ${name}`))
    }
  }
  add('dataSource', dataSourcesOf(document))
  add('control', controlsOf(document))
  return [...keys]
}

/** Gives the nodes of a session without edits the ids that they had before. Nodes that are new get new ids. */
export function keepNodeIds(session: AnyDesignerSession, previous: NodeKeys): void {
  const previousIds = new Map(previous.map(([id, key]) => [key, id]))
  const ids = new Map(
    nodeKeysOf(session).map(([id, key]) => [id, previousIds.get(key) ?? takeNodeId(session)]),
  )
  const newId = (id: string) => ids.get(id) ?? id
  const withNewIds = <T>(record: Record<string, T>) =>
    Object.fromEntries(Object.entries(record).map(([id, value]) => [newId(id), value]))

  if (session.kind !== 'form') {
    for (const node of listedNodes(session)) node.id = newId(node.id)
    if (session.kind !== 'edt')
      session.nodeRaw = new Map([...session.nodeRaw].map(([id, raw]) => [newId(id), raw]))
    return
  }
  const { document, extensionBaseValues, extensions } = session
  for (const node of Object.values(document.nodes)) {
    node.id = newId(node.id)
    node.parentId = node.parentId && newId(node.parentId)
    node.children = node.children.map(newId)
  }
  document.rootIds = document.rootIds.map(newId)
  replaceEntries(document.nodes, withNewIds(document.nodes))
  replaceEntries(extensionBaseValues, withNewIds(extensionBaseValues))
  for (const report of extensions) report.baseValues = withNewIds(report.baseValues)
  session.cachedStructure = undefined
}

/** The record itself has to stay, because others hold it. */
function replaceEntries<T>(record: Record<string, T>, entries: Record<string, T>) {
  for (const key of Object.keys(record)) delete record[key]
  Object.assign(record, entries)
}

/** The ids of the nodes under a parent, or at the top level for null. */
export function siblingIdsOf(session: AnyDesignerSession, parentId: string | null): string[] {
  if (session.kind !== 'form') return listedNodes(session).map(({ id }) => id)
  return childIdsOf(session.document, parentId) ?? []
}

/** Returns undefined for a node that doesn't exist. */
export function findNodeLabel(session: AnyDesignerSession, nodeId: string): string | undefined {
  if (session.kind === 'form') {
    const node = findNode(session.document, nodeId)
    return node && (nodeName(node) || node.type)
  }
  const node = locateNode(session, nodeId)
  return node && (node.listed?.name ?? session.document.meta.targetElementName)
}

/** Returns a property's value, also if it is outside of what the commands change. The inspector shows the same. */
export function findShownValue(session: AnyDesignerSession, nodeId: string, key: string) {
  const node = session.kind === 'form' ? findNode(session.document, nodeId) : undefined
  const widget = node && session.kind === 'form' && session.registry.get(node.type)
  const property = widget && descriptorsByKey(widget).get(key)
  return property ? explicitValue(node!, property) : findPropertyValue(session, nodeId, key)
}

/** Returns a property's value as the commands know it: those of a form's design are unknown until they are edited. */
export function findPropertyValue(session: AnyDesignerSession, nodeId: string, key: string) {
  if (session.kind === 'form') return findNode(session.document, nodeId)?.properties[key]
  const node = locateNode(session, nodeId)
  return node && propertyValue(session, node, key)
}

/** Whether other nodes are inside a node, or anything in the element names it. */
export function isNodeUsed(session: AnyDesignerSession, nodeId: string): boolean {
  if (session.kind === 'form') {
    const node = findNode(session.document, nodeId)
    return node !== undefined && (node.children.length > 0 || isReferredTo(session, node))
  }
  const field = session.kind === 'table' && session.document.fields.find(({ id }) => id === nodeId)
  return field ? followField(session, field, field.name).length > 0 : false
}

/** Returns the type of a field that the table's file has without an EDT or enum. */
export function findBaseType(session: AnyDesignerSession, nodeId: string): string | undefined {
  if (session.kind !== 'table' || !session.nodeRaw.has(nodeId)) return undefined
  const type = session.document.fields.find(({ id }) => id === nodeId)?.type
  return type?.kind === 'primitive' ? type.baseType : undefined
}
