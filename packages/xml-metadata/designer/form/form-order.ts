// The order of a form's properties, derived from child-order.json. A control type is the middle of an `i:type`:
// "Group" for "AxFormGroupControl".
import { type ChildOrder, childOrder, listedChildren } from '../../child-order'
import { isChildTag, type XmlNode } from '../../object-tree'
import { holdsElements } from '../../write-xml'

/** Whether stored controls of this type have the child. False for an unknown type. */
export function controlHasChild(type: string, child: string): boolean {
  return listedChildren('AxFormControl', `AxForm${type}Control`)?.includes(child) ?? false
}

/** Returns a copy with the attributes first, then the children in order, then the element's own text. */
export function orderControlPropertyMap(type: string, element: XmlNode): XmlNode {
  return withChildOrder(element, sortChildren(controlOrder(type), element))
}

export function orderDesignPropertyMap(design: XmlNode): XmlNode {
  return withChildOrder(design, orderDesignProperties(design))
}

function orderDesignProperties(properties: XmlNode): string[] {
  const keys = sortChildren(childOrder('Design')!, properties)
  return keys.includes('Controls') ? [...keys.filter((key) => key !== 'Controls'), 'Controls'] : keys
}

function controlOrder(type: string): ChildOrder {
  return childOrder('AxFormControl', `AxForm${type}Control`)!
}

function rankOf(order: ChildOrder, element: XmlNode, key: string): number {
  return order.rank(key, holdsElements(element[key] ?? ''))
}

function sortChildren(order: ChildOrder, element: XmlNode): string[] {
  return Object.keys(element)
    .filter(isChildTag)
    .sort((a, b) => rankOf(order, element, a) - rankOf(order, element, b) || (a < b ? -1 : 1))
}

function withChildOrder(element: XmlNode, children: string[]): XmlNode {
  const others = Object.keys(element).filter((key) => !isChildTag(key))
  const attributes = others.filter((key) => key.startsWith('@_'))
  const keys = new Set([...attributes, ...children, ...others])
  return Object.fromEntries([...keys].map((key) => [key, element[key]]))
}
