// Lets a form's references to its data sources and controls follow when those are renamed or deleted.
import { ownText } from '../../form-structure'
import { isNode, type XmlNode } from '../../object-tree'
import type { SingleCommand } from '../commands'
import { toArray } from '../designer-values'
import type { CanvasNode, PropertyValue } from '../document'
import { followNames, type NameChange, namePlaceOf, renamed, visitNames } from '../name-places'
import { renamedNodes } from '../session'
import { STRUCTURED_ROOT_NODE_ID } from '../structured/documents'
import { nodeElement } from './canvas-serializer'
import { extensionSettingPlace } from './control-types'
import type { FormDesignerSession } from './form-designer-session'
import type { BaseValues } from './form-extension-merge'
import {
  collectSubtrees,
  DATA_SOURCE_TYPE,
  DESIGN_TYPE,
  FORM_DESIGN_NODE_ID,
  isInSubtree,
  nodeName,
} from './form-nodes'

/** Returns the commands by which the references to a node get its new name. */
export function renameReferences(session: FormDesignerSession, node: CanvasNode, newName: PropertyValue) {
  return followCommands(session, [node], [nodeName(node)], `${newName}`)
}

/** Returns the commands that clear the optional references to nodes, which are all controls or one data source. */
export function clearReferences(session: FormDesignerSession, deleted: CanvasNode[]) {
  return followCommands(session, deleted, deleted.flatMap(partNames))
}

/** Whether anything in the form names the node or a data source inside it. */
export function isReferredTo(session: FormDesignerSession, node: CanvasNode): boolean {
  const { document, registry } = session
  return followCommands(session, [node], partNames(node), `${nodeName(node)}2`).some((command) => {
    if (command.type !== 'set-raw') return true
    const user = document.nodes[command.nodeId]
    if (!user?.opaque) return true
    // The XML that a node was read from keeps the names that were changed or cleared since. A save doesn't write them.
    const followed = { ...user, opaque: { ...user.opaque, raw: command.raw } }
    return JSON.stringify(nodeElement(user, registry)) !== JSON.stringify(nodeElement(followed, registry))
  })
}

/** Returns the names of a node and of the data sources inside it, which have no nodes but can be referred to. */
export function partNames(node: CanvasNode): string[] {
  return [nodeName(node), ...nestedDataSourceNames(node.opaque?.raw ?? {})]
}

function nestedDataSourceNames({ ReferencedDataSources, DerivedDataSources }: XmlNode): string[] {
  return [ReferencedDataSources, DerivedDataSources]
    .filter(isNode)
    .flatMap((list) => Object.values(list).flatMap(toArray).filter(isNode))
    .flatMap((nested) => [ownText(nested.Name) ?? '', ...nestedDataSourceNames(nested)])
}

/**
 * Returns the form's own values of the properties that extensions change. The commands leave these alone, so the
 * references among them follow here.
 */
export function followedBaseValues(session: FormDesignerSession): BaseValues {
  const { nodes } = session.document
  const changes = renamedNodes(session).map(
    ({ nodeId, nodeType = nodes[nodeId]?.type, oldName, newName }): NameChange => ({
      kind: nodeType === DATA_SOURCE_TYPE ? 'dataSource' : 'control',
      names: new Map([[oldName.toLowerCase(), newName]]),
    }),
  )
  function follow(type: string, key: string, value: PropertyValue | undefined) {
    const place = namePlaceOf(tagOf(type), key) ?? extensionSettingPlace(type, key)
    for (const change of changes) {
      const name = place?.kind === change.kind ? renamed(change, `${value ?? ''}`) : undefined
      if (name) return name
      if (name === '' && place?.onDelete === 'clear') return undefined
    }
    return value
  }
  return Object.fromEntries(
    Object.entries(session.extensionBaseValues).map(([id, values]) => {
      const type = nodes[id]?.type ?? ''
      const followed = Object.entries(values).map(([key, value]) => [key, follow(type, key, value)])
      return [id, Object.fromEntries(followed)]
    }),
  )
}

/** Returns the names of data sources that stay in a node when those are deleted, with their property keys. */
export function requiredDataSources({
  type,
  properties,
  opaque,
}: CanvasNode): { key: string; name: string }[] {
  const tag = tagOf(type)
  const inBag = Object.entries(properties).flatMap(([key, value]) => {
    const place = namePlaceOf(tag, key)
    return place?.kind === 'dataSource' && place.onDelete === 'keep' && value
      ? [{ key, name: `${value}` }]
      : []
  })
  const inXml: typeof inBag = []
  visitNames(tag, opaque?.raw ?? {}, 'dataSource', (name, { onDelete }, key, path) => {
    const isInBag = path.length === 1 && properties[key] !== undefined
    if (onDelete === 'keep' && !isInBag) inXml.push({ key, name })
  })
  return [...inBag, ...inXml]
}

/** Without a new name, the nodes are about to be deleted, the first one with the others inside. */
function followCommands(
  session: FormDesignerSession,
  nodes: CanvasNode[],
  oldNames: string[],
  newName?: string,
): SingleCommand[] {
  const { document, root } = session
  const isDataSource = nodes[0]?.type === DATA_SOURCE_TYPE
  const ids = new Set(nodes.map(({ id }) => id))
  const all = collectSubtrees(document, [FORM_DESIGN_NODE_ID, ...document.rootIds])
  const names = new Map(oldNames.map((name) => [name.toLowerCase(), newName]))
  // Damaged files have several parts of one name, and then the references belong to the one that is left.
  for (const node of all) {
    const isSameKind = node.type !== DESIGN_TYPE && (node.type === DATA_SOURCE_TYPE) === isDataSource
    if (isSameKind && !ids.has(node.id)) for (const name of partNames(node)) names.delete(name.toLowerCase())
  }
  if (names.size === 0) return []

  const change: NameChange = { kind: isDataSource ? 'dataSource' : 'control', names }
  const followed = followNames('AxForm', root, change) ?? root
  return [
    ...all
      .filter(({ id, origin }) => origin !== 'extension' && (newName !== undefined || !ids.has(id)))
      .flatMap((node) => {
        const isAround = isInSubtree(document, nodes[0]!.id, node.id)
        return commandsFor(node, isAround ? [change, { kind: 'column', names }] : [change])
      }),
    ...setRaw(STRUCTURED_ROOT_NODE_ID, root, followed),
  ]
}

function commandsFor(node: CanvasNode, changes: NameChange[]): SingleCommand[] {
  const { id: nodeId, type, properties, opaque, extensionProperties } = node
  const tag = tagOf(type)
  const commands = Object.entries(properties).flatMap(([key, previousValue]): SingleCommand[] => {
    const place = namePlaceOf(tag, key) ?? extensionSettingPlace(type, key)
    const change = changes.find(({ kind }) => kind === place?.kind)
    const name = change && renamed(change, `${previousValue}`)
    const isKept = name === '' && place?.onDelete !== 'clear'
    // An extension's value isn't the form's to change.
    if (name === undefined || isKept || extensionProperties?.includes(key)) return []
    return [{ type: 'set-property', nodeId, key, value: name || undefined, previousValue }]
  })
  const raw = opaque?.raw ?? {}
  const followed = changes.reduce((raw, change) => followNames(tag, raw, change) ?? raw, raw)
  return [...commands, ...setRaw(nodeId, raw, followed)]
}

function setRaw(nodeId: string, previousRaw: XmlNode, raw: XmlNode): SingleCommand[] {
  return raw === previousRaw ? [] : [{ type: 'set-raw', nodeId, raw, previousRaw }]
}

function tagOf(type: string): string {
  if (type === DESIGN_TYPE) return 'Design'
  return type === DATA_SOURCE_TYPE ? 'AxFormDataSource' : 'AxFormControl'
}
