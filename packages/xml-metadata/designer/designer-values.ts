// Converts between the texts of XML elements and the typed values of a property bag.
import { textOf, type XmlNode, type XmlValue } from '../object-tree'
import type { PropertyBag, PropertyValue } from './document'
import type { PropertyDescriptor } from './inspector'

/** The booleans that the platform writes as "true" and "false". All others are "Yes" and "No". */
const DESIGNER_BOOLEAN_STYLE: Readonly<Record<string, 'truefalse' | 'yesno'>> = {
  IsExtensible: 'truefalse',
}

/** The designers keep these outside the property bag. */
const KEYS_OUTSIDE_BAG = ['Name', 'BaseType']

export function toArray(value: XmlValue | undefined): XmlValue[] {
  if (value === undefined || value === '') return []
  return Array.isArray(value) ? value : [value]
}

/** Returns undefined for a text that is no value of the descriptor's kind. */
export function rawToBagValue(text: string, { kind }: PropertyDescriptor): PropertyValue | undefined {
  if (kind === 'number') return /^-?\d+$/.test(text.trim()) ? Number(text) : undefined
  if (kind !== 'boolean') return text
  const word = text.trim().toLowerCase()
  if (word === 'yes' || word === 'true') return true
  return word === 'no' || word === 'false' ? false : undefined
}

export function bagToRawValue(value: PropertyValue, { key, kind }: PropertyDescriptor): string {
  if (kind === 'boolean') {
    const isOn = value === true || value === 'true' || value === 'Yes'
    if (DESIGNER_BOOLEAN_STYLE[key] === 'truefalse') return String(isOn)
    return isOn ? 'Yes' : 'No'
  }
  const number = kind === 'number' && typeof value === 'string' ? Number.parseInt(value, 10) : Number.NaN
  return String(Number.isFinite(number) ? number : value)
}

/** Reads an element's described properties. One whose text is no value of its kind is left out. */
export function bagFromRaw(element: XmlNode, descriptors: readonly PropertyDescriptor[]): PropertyBag {
  const bag: PropertyBag = {}
  for (const descriptor of descriptors) {
    const value = KEYS_OUTSIDE_BAG.includes(descriptor.key) ? undefined : storedValue(element, descriptor)
    if (value !== undefined) bag[descriptor.key] = value
  }
  return bag
}

/**
 * Writes a bag into the element that it was read from. Only values that differ from the stored ones are written, so
 * everything else keeps its spelling, and a stored text that `bagFromRaw` left out stays until the bag has a value.
 */
export function mergeBagIntoRaw(
  element: XmlNode,
  bag: PropertyBag,
  descriptors: readonly PropertyDescriptor[],
) {
  for (const descriptor of descriptors) {
    const { key } = descriptor
    const value = bag[key]
    if (KEYS_OUTSIDE_BAG.includes(key) || value === storedValue(element, descriptor)) continue
    if (value === undefined) delete element[key]
    else element[key] = bagToRawValue(value, descriptor)
  }
}

function storedValue(element: XmlNode, descriptor: PropertyDescriptor): PropertyValue | undefined {
  const child = element[descriptor.key]
  return child === undefined ? undefined : rawToBagValue(textOf(child), descriptor)
}
