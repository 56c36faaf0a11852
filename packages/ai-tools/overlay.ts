import { isRecord } from '@tarn-forge/common/type-guards'
import { isNode, type XmlNode, type XmlValue } from '@tarn-forge/xml-metadata/object-tree'

/** The tags of list items. A list with one item is stored as that item, so only its tag shows that it is a list. */
const LIST_ITEM_TAG = /^(Ax.*|Method|DataSource|Field|Control)$/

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

/** Lays a sent element over the stored one. Children that weren't sent stay, and null removes one. */
export function overlayNode(stored: XmlValue | undefined, sent: Record<string, unknown>): XmlNode {
  const children = new Map(Object.entries(isNode(stored) ? stored : {}))
  for (const [tag, value] of Object.entries(sent)) {
    if (tag === 'remove') {
      if (value) throw new Error('"remove" must be true and works only on list items with a Name')
    } else if (value === null) children.delete(tag)
    else children.set(tag, overlayChild(tag, children.get(tag), value))
  }
  return Object.fromEntries(children)
}

function overlayChild(tag: string, stored: XmlValue | undefined, sent: unknown): XmlValue {
  const storedItems = [stored ?? []].flat()
  const sentItems: unknown[] = [sent].flat()
  const isList = Array.isArray(stored) || Array.isArray(sent) || LIST_ITEM_TAG.test(tag)
  if (isList && sentItems.every(nameOf) && storedItems.every(nameOf)) {
    return overlayList<XmlValue, unknown>(storedItems, sentItems, nameOf, (old, item) =>
      isRecord(item) && item.remove === true ? null : overlayValue(old, item),
    )
  }
  return Array.isArray(sent) ? sent.map((item) => overlayValue(undefined, item)) : overlayValue(stored, sent)
}

function overlayValue(stored: XmlValue | undefined, sent: unknown): XmlValue {
  return isRecord(sent) ? overlayNode(stored, sent) : String(sent ?? '')
}

function nameOf(item: unknown): string {
  return isRecord(item) && typeof item.Name === 'string' ? item.Name : ''
}
