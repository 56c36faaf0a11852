// The order of a form's properties, derived from child-order.json. A control type is the middle of an `i:type`:
// "Group" for "AxFormGroupControl".
import { type ChildOrder, childOrder, listedChildren } from '../../child-order'
import { isChildTag, type XmlNode } from '../../object-tree'
import { holdsElements } from '../../write-xml'

/** A control's property keys, split at its `FormControlExtension` and `Controls` elements. */
export interface ControlPropertyBuckets {
  preExtension: string[]
  postExtension: string[]
  postControls: string[]
}

/** Whether stored controls of this type have the child. False for an unknown type. */
export function controlHasChild(type: string, child: string): boolean {
  return listedChildren('AxFormControl', `AxForm${type}Control`)?.includes(child) ?? false
}

export function controlPropertyBuckets(type: string, properties: XmlNode): ControlPropertyBuckets {
  const order = controlOrder(type)
  const extension = order.rank('FormControlExtension', true)
  const controls = controlHasChild(type, 'Controls') ? order.rank('Controls', true) : Number.POSITIVE_INFINITY
  const buckets: ControlPropertyBuckets = { preExtension: [], postExtension: [], postControls: [] }
  for (const key of orderControlProperties(type, properties)) {
    const rank = rankOf(order, properties, key)
    buckets[rank < extension ? 'preExtension' : rank < controls ? 'postExtension' : 'postControls'].push(key)
  }
  return buckets
}

/** Returns the keys of an element's children in the order in which they are written. */
export function orderControlProperties(type: string, properties: XmlNode): string[] {
  return sortChildren(controlOrder(type), properties)
}

export function orderDesignProperties(properties: XmlNode): string[] {
  const keys = sortChildren(childOrder('Design')!, properties)
  return keys.includes('Controls') ? [...keys.filter((key) => key !== 'Controls'), 'Controls'] : keys
}

/** Returns a copy with the attributes first, then the children in order, then the element's own text. */
export function orderControlPropertyMap(type: string, element: XmlNode): XmlNode {
  return withChildOrder(element, orderControlProperties(type, element))
}

export function orderDesignPropertyMap(design: XmlNode): XmlNode {
  return withChildOrder(design, orderDesignProperties(design))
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
