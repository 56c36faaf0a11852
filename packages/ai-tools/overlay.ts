import { isRecord } from '@tarn-forge/common/type-guards'
import {
  isCode,
  newElement,
  type Place,
  placeIn,
  withOuterLineBreaks,
} from '@tarn-forge/xml-metadata/new-element'
import { isChildTag, isNode, type XmlNode, type XmlValue } from '@tarn-forge/xml-metadata/object-tree'
import { isSameValue } from '@tarn-forge/xml-metadata/write-xml'

/** The tags of list items. A list with one item is stored as that item, so only its tag shows that it is a list. */
const LIST_ITEM_TAG = /^(Ax.*|Method|DataSource|Field|Control)$/

/** The children that identify items without a `Name`. Replacing such a list would lose code and settings of the others. */
const OTHER_KEYS = new Map([
  ['AxFormDataSourceField', 'DataField'],
  ['AxMenuExtensionElement', 'MenuElement'],
  ['Field', 'DataField'],
])

/**
 * Lays the sent items over the stored ones by name. `merge` returns null to remove an item. New items are appended,
 * unless every stored item was sent: then the sent order applies.
 */
export function overlayList<Stored, Sent>(
  stored: Stored[],
  sent: Sent[],
  nameOf: (item: Stored | Sent) => string,
  merge: (stored: Stored | undefined, sent: Sent) => Stored | null,
): Stored[] {
  const unmatched = new Set(stored.keys())
  const merged = sent.map((item) => {
    const name = nameOf(item).toLowerCase()
    const index = stored.findIndex((old, at) => unmatched.has(at) && nameOf(old).toLowerCase() === name)
    unmatched.delete(index)
    return { index, item: merge(stored[index], item) }
  })
  const result: (Stored | null)[] = unmatched.size === 0 ? [] : [...stored]
  for (const { index, item } of merged) {
    if (index >= 0 && unmatched.size > 0) result[index] = item
    else result.push(item)
  }
  return result.filter((item) => item !== null)
}

/**
 * Lays a sent element over the stored one. Children that weren't sent stay, and null removes one. New children get
 * the platform's form.
 */
export function overlayNode(place: Place, stored: XmlNode, sent: Record<string, unknown>): XmlNode {
  const children = new Map(Object.entries(stored))
  for (const [tag, value] of Object.entries(sent)) {
    if (tag === 'remove') checkNotRemoved(value)
    else if (value === null) children.delete(tag)
    else if (isChildTag(tag)) children.set(tag, overlayChild(placeIn(place, tag), children.get(tag), value))
    else children.set(tag, toXmlValue(value))
    if (isChildTag(tag)) children.delete('@_i:nil')
  }
  return Object.fromEntries(children)
}

function overlayChild(place: Place, stored: XmlValue | undefined, sent: unknown): XmlValue {
  const storedItems = [stored ?? []].flat()
  const sentItems: unknown[] = [sent].flat()
  const isList = Array.isArray(stored) || Array.isArray(sent) || LIST_ITEM_TAG.test(place.tag)
  const keyOf = (item: unknown) => nameOf(item) || otherKeyOf(place.tag, item)
  if (isList && sentItems.every(keyOf) && storedItems.every(keyOf)) {
    return overlayList<XmlValue, unknown>(storedItems, sentItems, keyOf, (old, item) =>
      isRecord(item) && item.remove === true ? null : overlayValue(place, old, item),
    )
  }
  if (!Array.isArray(sent) && !Array.isArray(stored)) return overlayValue(place, stored, sent)
  return sentItems.map((item) => {
    const value = toXmlValue(item)
    return storedItems.find((old) => isSameValue(old, value)) ?? newElement(place, value)
  })
}

function overlayValue(place: Place, stored: XmlValue | undefined, sent: unknown): XmlValue {
  if (stored === undefined) return newElement(place, toXmlValue(sent))
  if (isRecord(sent)) return overlayNode(place, isNode(stored) ? stored : {}, sent)
  const text = String(sent ?? '')
  if (!isNode(stored)) return stored === '' && isCode(place) ? newElement(place, text) : text
  const attributes = Object.entries(stored).filter(([key]) => key.startsWith('@_') && key !== '@_i:nil')
  const content =
    typeof stored.__cdata === 'string'
      ? { __cdata: withOuterLineBreaks(text, stored.__cdata) }
      : { '#text': text }
  return { ...Object.fromEntries(attributes), ...content }
}

function toXmlValue(sent: unknown): XmlValue {
  if (Array.isArray(sent)) return sent.filter((item) => !isRemoved(item)).map(toXmlValue)
  return isRecord(sent) ? toXmlNode(sent) : String(sent ?? '')
}

/** Returns a sent element as a tree, without the entries that mean that something is absent. */
export function toXmlNode(sent: Record<string, unknown>): XmlNode {
  checkNotRemoved(sent.remove)
  const children = Object.entries(sent).filter(([tag, value]) => tag !== 'remove' && value !== null)
  return Object.fromEntries(children.map(([tag, value]) => [tag, toXmlValue(value)]))
}

function checkNotRemoved(value: unknown) {
  if (value) throw new Error('"remove" must be true and works only on list items with a Name')
}

function isRemoved(item: unknown): boolean {
  return isRecord(item) && item.remove === true && nameOf(item) !== ''
}

function nameOf(item: unknown): string {
  return isRecord(item) && typeof item.Name === 'string' ? item.Name : ''
}

function otherKeyOf(tag: string, item: unknown): string {
  const key = OTHER_KEYS.get(tag)
  const value = key && isRecord(item) ? item[key] : undefined
  return typeof value === 'string' ? value : nameOf(value)
}
