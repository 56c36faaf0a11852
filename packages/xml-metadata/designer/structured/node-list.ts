// What the fields of a table and the elements of an enum have in common.
import { isNode, textOf, type XmlNode, type XmlValue } from '../../object-tree'
import { bagFromRaw, mergeBagIntoRaw, toArray } from '../designer-values'
import type { PropertyDescriptor } from '../inspector'
import type { DesignerIssue } from '../issues'
import { IDENTIFIER_PATTERN } from '../names'
import type { ListedNode } from './documents'

/** Where a list is stored: the tags of its container and of its items. */
export type ListTags = readonly [container: string, item: string]

/** The elements as read, by node id. A removed node keeps its entry, so an undo restores what isn't modelled. */
export type StoredElements = ReadonlyMap<string, XmlNode>

export function loadList(
  root: XmlNode,
  tags: ListTags,
  idPrefix: string,
  descriptors: readonly PropertyDescriptor[],
) {
  const nodeRaw = new Map<string, XmlNode>()
  const nodes: ListedNode[] = []
  for (const [position, element] of storedItems(root, tags).entries()) {
    if (!isNode(element)) continue
    const id = `${idPrefix}${position}`
    nodeRaw.set(id, element)
    nodes.push({ id, name: textOf(element.Name), properties: bagFromRaw(element, descriptors) })
  }
  return { nodes, nodeRaw }
}

/** Returns a copy of the stored element, or a new one, with the node's name and properties. */
export function mergeNode(
  node: ListedNode,
  stored: XmlNode | undefined,
  descriptors: readonly PropertyDescriptor[],
): XmlNode {
  const element = { ...stored }
  if (textOf(element.Name) !== node.name) element.Name = node.name
  mergeBagIntoRaw(element, node.properties, descriptors)
  return element
}

/** Replaces the items of a list in `root`. Stored items without content aren't nodes; they keep their positions. */
export function replaceItems(root: XmlNode, tags: ListTags, elements: XmlNode[]) {
  const [containerTag, itemTag] = tags
  const stored = storedItems(root, tags)
  if (stored.length === 0 && elements.length === 0) return
  const items: XmlValue[] = [...elements]
  for (const [position, item] of stored.entries()) {
    if (!isNode(item)) items.splice(position, 0, item)
  }
  const container = root[containerTag]
  root[containerTag] = { ...(isNode(container) && container), [itemTag]: items }
}

/** Returns a check to call for each node in order. `noun` names a node in messages, such as "enum element". */
export function createNameCheck(codeWord: string, noun: string): (node: ListedNode) => DesignerIssue[] {
  const seen = new Set<string>()
  return ({ id, name }) => {
    const error = (code: string, message: string): DesignerIssue[] => [
      { severity: 'error', code, message, nodeId: id, propertyKey: 'Name' },
    ]
    if (!IDENTIFIER_PATTERN.test(name)) {
      const subject = noun.charAt(0).toUpperCase() + noun.slice(1)
      return error(`invalid-${codeWord}-name`, `${subject} name "${name}" is not a valid X++ identifier.`)
    }
    if (seen.has(name.toLowerCase()))
      return error(`duplicate-${codeWord}-name`, `Duplicate ${noun} name "${name}".`)
    seen.add(name.toLowerCase())
    return []
  }
}

function storedItems(root: XmlNode, [containerTag, itemTag]: ListTags): XmlValue[] {
  const container = root[containerTag]
  return isNode(container) ? toArray(container[itemTag]) : []
}
