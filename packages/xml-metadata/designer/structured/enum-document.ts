/*
 * Loads an enum's XML element into an editable document, merges the edited document back into a
 * tree to save, and checks it for problems. Loading keeps the stored elements by node id beside
 * the document, and merging looks them up there, so both must travel together. The remaining
 * functions work on the document or its properties alone.
 */
import { enumContainer } from '../../metadata-record'
import type { XmlNode } from '../../object-tree'
import { bagFromRaw, mergeBagIntoRaw } from '../designer-values'
import type { DesignerMeta, PropertyBag } from '../document'
import type { DesignerIssue } from '../issues'
import type { EnumDesignerDocument } from './documents'
import { createNameCheck, loadList, mergeNode, replaceItems, type StoredElements } from './node-list'
import { AX_ENUM_ELEMENT_PROPERTIES, AX_ENUM_PROPERTIES } from './properties'

export interface LoadedEnum {
  document: EnumDesignerDocument
  nodeRaw: StoredElements
}

export function loadEnumDocument(axEnum: XmlNode, meta: DesignerMeta): LoadedEnum {
  // Ids carry the stored position, so an item that isn't a node leaves a gap: e0, e2.
  const { nodes, nodeRaw } = loadList(axEnum, enumContainer(axEnum), 'e', AX_ENUM_ELEMENT_PROPERTIES)
  const properties = bagFromRaw(axEnum, AX_ENUM_PROPERTIES)
  return { document: { schemaVersion: 1, meta, properties, elements: nodes }, nodeRaw }
}

/** Returns the tree to save. `axEnum` is the element as read, and is not modified. */
export function mergeEnumDocument({ document, nodeRaw }: LoadedEnum, axEnum: XmlNode): XmlNode {
  // A shallow copy is enough for the list, since `replaceItems` puts a new container object into
  // `root`.
  const root = { ...axEnum }
  mergeBagIntoRaw(root, document.properties, AX_ENUM_PROPERTIES)
  const elements = document.elements.map((node) =>
    mergeNode(node, nodeRaw.get(node.id), AX_ENUM_ELEMENT_PROPERTIES),
  )
  replaceItems(root, enumContainer(axEnum), elements)
  return { AxEnum: root }
}

/** The platform reads a missing `Value` as 0, so every element after the first needs one of its own. */
export function newElementProperties({ elements }: EnumDesignerDocument): PropertyBag {
  // `Math.max()` without arguments is -Infinity, which must not become a value.
  if (elements.length === 0) return {}
  // A missing value counts as 0: with 0, none and 5 the new element gets 6.
  return { Value: Math.max(...elements.map(({ properties }) => Number(properties.Value) || 0)) + 1 }
}

/** Whether the enum has both properties, which the compiler rejects. It numbers the values of an extensible enum itself. */
export function contradictsExtensible({ IsExtensible, UseEnumValue }: PropertyBag): boolean {
  // An absent `UseEnumValue` counts as on, like its default in `AX_ENUM_PROPERTIES`; only an
  // explicit false resolves the conflict.
  return IsExtensible === true && UseEnumValue !== false
}

export function validateEnumDocument({ elements, properties, meta }: EnumDesignerDocument): DesignerIssue[] {
  const extensible: DesignerIssue[] = contradictsExtensible(properties)
    ? [
        {
          severity: 'error',
          code: 'extensible-enum-with-values',
          message: `"Use enum value" must be off in the extensible enum "${meta.targetElementName}".`,
          propertyKey: 'UseEnumValue',
        },
      ]
    : []
  const checkName = createNameCheck('element', 'enum element')
  const seenValues = new Set<number>()
  const issues = elements.flatMap((element) => {
    const issues = checkName(element)
    const value = element.properties.Value
    // Elements without an explicit number are not compared, so two of them never count as
    // duplicates.
    if (typeof value !== 'number') return issues
    if (seenValues.has(value)) {
      issues.push({
        severity: 'warning',
        code: 'duplicate-element-value',
        message: `Enum elements share the explicit value ${value}.`,
        nodeId: element.id,
        propertyKey: 'Value',
      })
    }
    seenValues.add(value)
    return issues
  })
  return [...extensible, ...issues]
}
