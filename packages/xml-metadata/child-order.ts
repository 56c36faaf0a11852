// The platform reads an element's children in one fixed order and silently skips a child that comes too late:
// a label written after the value of an enum value is lost. The order consists of several alphabetical runs,
// and a name alone doesn't tell which run it belongs to, so child-order.json lists the children of each kind
// of element as they occur in real files. Its keys are the tag, with ":" and the `i:type` where there is one.
import CHILDREN from './child-order.json'

/** The order in which the children of one kind of element are written. */
export interface ChildOrder {
  /** Children are sorted by ascending rank. */
  rank(child: string, holdsElements: boolean): number
  /** Whether the child is listed for this kind or its family, as opposed to placed by the fallback rule. */
  has(child: string): boolean
}

/** A child's tag, and whether it contains elements, in which case it is not a simple property. */
export interface PlacedChild {
  tag: string
  holdsElements: boolean
}

/** Returns the order for an element with this tag and `i:type`, or undefined for an unknown kind. */
export function childOrder(tag: string, type?: string): ChildOrder | undefined {
  const family = TAG_ALIASES.get(tag) ?? tag
  const kinds = (families ??= readFamilies()).get(family)
  if (!kinds) return undefined
  const key = type !== undefined && kinds.has(`${family}:${type}`) ? `${family}:${type}` : family
  let order = orders.get(key)
  if (!order) {
    order = createOrder(withFamilyChildren(kinds.get(key) ?? [], [...kinds.values()]))
    orders.set(key, order)
  }
  return order
}

/** Returns the children that real files have in exactly this kind of element, or undefined for an unknown kind. */
export function listedChildren(tag: string, type?: string): readonly string[] | undefined {
  return (families ??= readFamilies()).get(tag)?.get(type === undefined ? tag : `${tag}:${type}`)
}

/** Whether real files have the child, in any letter case, in any kind of element with this tag. */
export function canHaveChild(tag: string, child: string): boolean {
  const kinds = (families ??= readFamilies()).get(TAG_ALIASES.get(tag) ?? tag)
  const wanted = child.toLowerCase()
  return [...(kinds?.values() ?? [])].some((children) =>
    children.some((other) => other.toLowerCase() === wanted),
  )
}

/** Returns the `i:type`s that an element with this tag can have, if the platform never writes it without one. */
export function requiredTypes(tag: string): string[] | undefined {
  const family = TAG_ALIASES.get(tag) ?? tag
  const kinds = (families ??= readFamilies()).get(family)
  // Of a kind with a single type, too few are known to rule out others.
  if (!kinds || kinds.has(family) || kinds.size === 1 || !family.startsWith('Ax')) return undefined
  return [...kinds.keys()].map((key) => key.slice(family.length + 1))
}

/** The order for unknown kinds: name, source code, simple properties, lists. */
export const generalOrder: ChildOrder = createOrder(['Name', 'SourceCode'])

/** Returns the index in `present` at which a new child is inserted. */
export function childPlace(order: ChildOrder, present: PlacedChild[], child: PlacedChild): number {
  const rankOf = ({ tag, holdsElements }: PlacedChild) => order.rank(tag, holdsElements)
  const rank = rankOf(child)
  let place = 0
  for (const [index, other] of present.entries()) {
    if (order.has(other.tag) && rankOf(other) < rank) place = index + 1
  }
  // The rank of an unlisted child is a guess. If the file has it before a listed child of a lower rank, it
  // belongs to an earlier run than guessed, and it is compared alphabetically instead.
  const following = present.slice(place).find(({ tag }) => order.has(tag))
  const limit = following ? rankOf(following) : Number.POSITIVE_INFINITY
  let last = ''
  for (const other of present.slice(place)) {
    const isSameRun = rankOf(other) === rank || rankOf(other) > limit
    const isBefore = isSameRun ? other.tag < child.tag && other.tag >= last : rankOf(other) < rank
    if (order.has(other.tag) || !isBefore) break
    last = other.tag
    place++
  }
  return place
}

/** Tags that extensions and older files use for a kind that is listed under another tag. */
const TAG_ALIASES = new Map([
  ['FormControl', 'AxFormControl'],
  ['MenuElement', 'AxMenuElement'],
  ['AxEnumElement', 'AxEnumValue'],
  ['AxFormDesign', 'Design'],
])

/** The child lists by tag, and within a tag by their full key. Built on first use. */
let families: Map<string, Map<string, string[]>> | undefined
const orders = new Map<string, ChildOrder>()

function readFamilies() {
  const byTag = new Map<string, Map<string, string[]>>()
  for (const [key, children] of Object.entries(CHILDREN)) {
    const [tag] = key.split(':') as [string]
    byTag.set(tag, (byTag.get(tag) ?? new Map()).set(key, children.split(' ')))
  }
  return byTag
}

/**
 * Adds the children that were only seen on other types with the same tag: a GUID control is rarely hidden,
 * but its `Visible` goes where that of a string control does. The most similar types take precedence.
 */
function withFamilyChildren(own: string[], family: string[][]): string[] {
  const merged = [...own]
  const shared = (children: string[]) => children.filter((child) => own.includes(child)).length
  for (const sibling of family.toSorted((a, b) => shared(b) - shared(a))) {
    for (const [index, child] of sibling.entries()) {
      if (merged.includes(child)) continue
      // The child goes between its neighbours in the sibling's list, and alphabetically within that gap.
      let place = index === 0 ? 0 : merged.indexOf(sibling[index - 1]!) + 1
      const successors = new Set(sibling.slice(index + 1))
      while (place < merged.length && !successors.has(merged[place]!) && merged[place]! < child) place++
      merged.splice(place, 0, child)
    }
  }
  return merged
}

/**
 * An unlisted child goes alphabetically into the last run of simple properties, or among the lists after it if
 * it holds elements. That errs on the late side: a late child is lost, but an early one makes the platform
 * skip every child that it expected before it.
 */
function createOrder(children: string[]): ChildOrder {
  const ranks = new Map(children.map((child, rank) => [child, rank]))
  const head = children.filter((child, index) => child === ['Name', 'SourceCode'][index]).length
  const runStart = (end: number) => {
    let start = Math.max(head, end - 1)
    while (start > head && children[start - 1]! < children[start]!) start--
    return start
  }
  const lastRun = runStart(children.length)
  const lists = children.slice(lastRun).every(isListTag) ? lastRun : children.length
  const properties = runStart(lists)
  return {
    has: (child) => ranks.has(child),
    rank(child, holdsElements) {
      const known = ranks.get(child)
      if (known !== undefined) return known
      const [start, end] = holdsElements ? [lists, children.length] : [properties, lists]
      const next = children.slice(start, end).findIndex((other) => other > child)
      // The fraction puts it between two listed children, simple properties first.
      return (next < 0 ? end : start + next) - (holdsElements ? 0.4 : 0.6)
    },
  }
}

/** Lists have plural names, except for the few that are named here. */
function isListTag(tag: string): boolean {
  return /s$|^(Design|ViewMetadata|DefaultParameterGroup|GroupBy|Having|OrderBy)$/.test(tag)
}
