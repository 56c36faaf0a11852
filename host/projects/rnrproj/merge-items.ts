import type { ProjectElementRef } from '@tarn-forge/common/project-rules'
import {
  type FoundElement,
  findElements,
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
  found: FoundElement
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

/** Makes the item groups contain exactly these references, in this order. Unchanged items are left alone. */
export function mergeItems(segments: Segment[], elements: ProjectElementRef[], newline: string): void {
  const items = segments.flatMap((segment) =>
    itemsOf(segment).flatMap((found): Item[] => {
      const ref = readReference(found)
      return ref ? [{ segment, found, ref }] : []
    }),
  )
  // References are either changed in place, removed, or appended.
  const isInPlace = items.length === elements.length
  const edits: Edit[] = []
  let kept = 0
  let last: Item | undefined
  for (const item of items) {
    const wanted = elements[kept]
    const isSame = wanted !== undefined && isSameReference(item.ref, wanted)
    if (wanted && (isSame || isInPlace)) {
      if (!isSame) edits.push(updateOf(item, wanted, newline))
      if (!hasCondition(item.segment)) last = item
      kept++
    } else edits.push(removalOf(item.segment, item.found))
  }
  const lines = elements.slice(kept).flatMap(elementLines)
  if (lines.length > 0 && last) edits.push(insertionAfter(last, lines, newline))

  applyEdits(edits)
  if (lines.length > 0 && !last) addToEmptyGroup(segments, lines, newline)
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
    const [folder] = findElements(rest, 'Folder')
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

function removalOf(segment: Segment, found: FoundElement): Edit {
  return { segment, ...lineOf(segment.text, found), text: '' }
}

/** Returns the range of the element's whole lines, or of the element alone if it shares them. */
function lineOf(text: string, { start, end }: FoundElement) {
  let lineStart = start
  while (text[lineStart - 1] === ' ' || text[lineStart - 1] === '\t') lineStart--
  REST_OF_LINE.lastIndex = end
  const isAlone = text[lineStart - 1] === '\n' && REST_OF_LINE.test(text)
  return isAlone ? { start: lineStart, end: REST_OF_LINE.lastIndex } : { start, end }
}

function insertionAfter({ segment, found }: Item, lines: string[], newline: string): Edit {
  const { text } = segment
  BLANKS_AND_COMMENTS.lastIndex = found.end
  const endsLine = BLANKS_AND_COMMENTS.test(text)
  const at = endsLine ? BLANKS_AND_COMMENTS.lastIndex : found.end
  const added = indentLike(text.slice(0, found.start), lines)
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
