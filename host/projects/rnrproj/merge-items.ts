import type { ProjectElementRef } from '@tarn-forge/common/project-rules'
import {
  type FoundXmlElement,
  findXmlElements,
  maskNonElements,
  openStartTag,
  readAttr,
  replaceAttr,
  replaceContent,
  TAG_REST,
} from './markup'
import { readReference } from './parse-project'
import { elementLines, groupLines } from './serialize-project'
import { itemsOf, type Segment } from './split-project-document'

interface Item {
  segment: Segment
  found: FoundXmlElement
  ref: ProjectElementRef
}

interface Edit {
  segment: Segment
  start: number
  end: number
  text: string
}

const START_TAG = new RegExp(`^<${TAG_REST}`)
/** What may follow an item on its line without belonging to the next one. */
const BLANKS_AND_COMMENTS = /(?:[ \t]|<!--(?:(?!-->).)*-->)*(?=\r?\n)/y
const REST_OF_LINE = /[ \t]*\r?\n/y

/**
 * Makes the item groups contain exactly these references. Unchanged items are left alone. New references come last in
 * `elements`, and go to their places in the order of names: git can't merge two additions at the same place.
 */
export function mergeItems(segments: Segment[], elements: ProjectElementRef[], newline: string): void {
  const items = segments.flatMap((segment) =>
    itemsOf(segment).flatMap((found): Item[] => {
      const ref = readReference(found)
      return ref ? [{ segment, found, ref }] : []
    }),
  )
  // References are either changed in place, removed, or added.
  const isInPlace = items.length === elements.length
  const edits: Edit[] = []
  let kept = 0
  const anchors: Item[] = []
  for (const item of items) {
    const wanted = elements[kept]
    const isSame = wanted !== undefined && isSameReference(item.ref, wanted)
    if (wanted && (isSame || isInPlace)) {
      if (!isSame) edits.push(updateOf(item, wanted, newline))
      if (!hasCondition(item.segment)) anchors.push(item)
      kept++
    } else edits.push(removalOf(item.segment, item.found))
  }
  const added = elements.slice(kept).sort(compareNames)
  if (anchors.length > 0) edits.push(...insertions(anchors, added, newline))

  applyEdits(edits)
  if (added.length > 0 && anchors.length === 0)
    addToEmptyGroup(segments, added.flatMap(elementLines), newline)
}

/** Each new reference follows the item whose name comes before its own, wherever that is in an unsorted file. */
function insertions(anchors: Item[], added: ProjectElementRef[], newline: string): Edit[] {
  const sorted = anchors.toSorted((a, b) => compareNames(a.ref, b.ref))
  const linesByAnchor = new Map<Item | undefined, string[]>()
  for (const ref of added) {
    const anchor = sorted.findLast((item) => compareNames(item.ref, ref) <= 0)
    linesByAnchor.set(anchor, [...(linesByAnchor.get(anchor) ?? []), ...elementLines(ref)])
  }
  return [...linesByAnchor].map(([anchor, lines]) =>
    anchor ? insertionAfter(anchor, lines, newline) : insertionAtStart(sorted[0]!.segment, lines, newline),
  )
}

/** The order is the same on every computer, whatever its language. */
function compareNames(a: ProjectElementRef, b: ProjectElementRef): number {
  const [first, second] = [a, b].map(({ name }) => name.toLowerCase()) as [string, string]
  return first < second ? -1 : first > second ? 1 : 0
}

/** Builds each text once: replacing item after item would take quadratic time. */
function applyEdits(edits: Edit[]) {
  const rests = new Map<Segment, { start: number; text: string }>()
  for (const { segment, start, end, text } of edits.sort((a, b) => b.end - a.end)) {
    const rest = rests.get(segment) ?? { start: segment.text.length, text: '' }
    rests.set(segment, { start, text: text + segment.text.slice(end, rest.start) + rest.text })
  }
  for (const [segment, { start, text }] of rests) segment.text = segment.text.slice(0, start) + text
}

function isSameReference(a: ProjectElementRef, b: ProjectElementRef): boolean {
  return a.name === b.name && a.axType === b.axType && a.folder === b.folder
}

/** Changes the name and the folder in place. Any other change replaces the whole item. */
function updateOf({ segment, found, ref }: Item, wanted: ProjectElementRef, newline: string): Edit {
  const { start, end, startTag } = found
  const edit = (text: string): Edit => ({ segment, start, end, text })
  let newTag = ref.name === wanted.name ? startTag : replaceAttr(startTag, 'Include', wanted.name)
  let rest = segment.text.slice(start + startTag.length, end)
  if (ref.folder !== wanted.folder) {
    const [folder] = findXmlElements(rest, 'Folder')
    if (readAttr(startTag, 'Folder') !== undefined) newTag = replaceAttr(newTag, 'Folder', wanted.folder)
    else if (folder && wanted.folder) rest = replaceContent(rest, folder, 'Folder', wanted.folder)
    else if (folder) {
      const line = lineOf(rest, folder)
      rest = rest.slice(0, line.start) + rest.slice(line.end)
    }
  }
  const result = readReference({ startTag: newTag, content: rest })
  const isDone = result && isSameReference(result, wanted)
  return edit(isDone ? newTag + rest : elementLines(wanted).join(newline).trimStart())
}

function removalOf(segment: Segment, found: FoundXmlElement): Edit {
  return { segment, ...lineOf(segment.text, found), text: '' }
}

/** Returns the range of the element's whole lines, or of the element alone if it shares them. */
function lineOf(text: string, { start, end }: FoundXmlElement) {
  let lineStart = start
  while (text[lineStart - 1] === ' ' || text[lineStart - 1] === '\t') lineStart--
  REST_OF_LINE.lastIndex = end
  const isAlone = text[lineStart - 1] === '\n' && REST_OF_LINE.test(text)
  return isAlone ? { start: lineStart, end: REST_OF_LINE.lastIndex } : { start, end }
}

function insertionAfter({ segment, found }: Item, lines: string[], newline: string): Edit {
  return insertionAt(segment, found.end, found, lines, newline)
}

function insertionAtStart(segment: Segment, lines: string[], newline: string): Edit {
  const [first] = itemsOf(segment)
  return insertionAt(segment, START_TAG.exec(segment.text)![0].length, first!, lines, newline)
}

function insertionAt(
  segment: Segment,
  end: number,
  sibling: FoundXmlElement,
  lines: string[],
  newline: string,
): Edit {
  const { text } = segment
  BLANKS_AND_COMMENTS.lastIndex = end
  const endsLine = BLANKS_AND_COMMENTS.test(text)
  const at = endsLine ? BLANKS_AND_COMMENTS.lastIndex : end
  const added = indentLike(text.slice(0, sibling.start), lines)
    .map((line) => newline + line)
    .join('')
  return { segment, start: at, end: at, text: endsLine ? added : `${added}${newline}  ` }
}

/** Indents the lines of an item like the one that follows `before`, if that begins a line. */
function indentLike(before: string, lines: string[]): string[] {
  const indent = /\n([ \t]*)$/.exec(before)?.[1]
  if (indent === undefined) return lines
  const step = indent.includes('\t') ? '\t' : '  '
  return lines.map((line) => line.replace(/^ {6}( {2})?/, (_, isNested) => indent + (isNested ? step : '')))
}

/** A group with a condition may apply to one configuration only, so nothing is added to it. */
function hasCondition({ text }: Segment): boolean {
  return readAttr(START_TAG.exec(text)![0], 'Condition') !== undefined
}

/** Creates a group only if there is no empty one without attributes. */
function addToEmptyGroup(segments: Segment[], lines: string[], newline: string) {
  const empty = segments.find(
    ({ tag, text }) => tag === 'itemgroup' && /^<ItemGroup\s*(\/>|>[^<]*<\/)/i.test(maskNonElements(text)),
  )
  if (!empty) {
    const isAtLineStart = /\n$/.test(segments.findLast(({ text }) => text)?.text ?? '')
    const group = groupLines('ItemGroup', lines).map((line) => line + newline)
    segments.push({ text: (isAtLineStart ? '' : newline) + group.join('') })
    return
  }
  const startTag = START_TAG.exec(empty.text)![0]
  const content = startTag.endsWith('/>') ? '</ItemGroup>' : empty.text.slice(startTag.length)
  const added = lines.map((line) => newline + line).join('')
  const separator = /^[ \t]*\r?\n/.test(content) ? '' : `${newline}  `
  empty.text = openStartTag(startTag) + added + separator + content
}
