// The markdown subset of chat replies. Any prefix of a reply is valid input, and parsing takes linear time.

export type Span =
  { kind: 'text' | 'code' | 'bold' | 'italic'; text: string } | { kind: 'link'; text: string; href: string }

export type Block =
  | { kind: 'code'; lang: string | null; code: string }
  | { kind: 'heading'; level: number; spans: Span[] }
  /** `start` is the first number of an ordered list, which may continue an earlier one; null for bullets. */
  | { kind: 'list'; start: number | null; items: Span[][] }
  | { kind: 'paragraph'; spans: Span[] }

/** Its indentation, which can include the markers of list items and quotes, the fence itself and the info string. */
const FENCE = /^(\s*(?:(?:[-*+>]|\d{1,9}[.)])\s+)*)(`{3,}(?=[^`]*$)|~{3,})(.*)$/s
const HEADING = /^(#{1,6})\s+(.*)$/s
const BULLET_ITEM = /^\s*[-*+]\s+/
const ORDERED_ITEM = /^\s*\d+[.)]\s+/
const PARAGRAPH_ENDS = [/^\s*$/, FENCE, HEADING, BULLET_ITEM, ORDERED_ITEM]

/**
 * Inline code, the start of a link, bold or italic. An underscore inside a name is not a marker, nor is an asterisk in a
 * product, a marker inside inline code or one after a backslash.
 */
const MARKED =
  /(?<!`)(?<ticks>`+)(?!`)[^\n]*?(?<!`)\k<ticks>(?!`)|\[|(?<stars>(?<!\\)\*\*|(?<![A-Za-z0-9_)\]\\])\*)(?!\s)(?:[^*`\n]|`[^*`\n]*`)+(?<!\s)\k<stars>|(?<![\p{L}\p{N}_\\])(?<line>__?)(?:[^_`\n]|`[^_`\n]*`)+\k<line>(?![\p{L}\p{N}_])/gu

/** A longer paragraph or list continues in another block, so that a growing one isn't drawn again as a whole. */
const MAX_BLOCK_LENGTH = 10_000
const MAX_BLOCK_LINES = 500
/** The rest of a paragraph or item with more spans is plain text, because each span costs time in every layout. */
const MAX_SPANS = 500

/** `offsets` receives the start of each block, up to the first one that more text could still split differently. */
export function parseMarkdownBlocks(text: string, offsets: number[] = []): Block[] {
  const blocks: Block[] = []
  let at = 0
  let isSettled = true

  const nextLine = () => text.slice(at, lineEndAfter(text, at))

  /** Returns the lines from the one at `start` on, as far as they belong to its block. */
  function takeLines(start: number, belongs: (line: string) => boolean) {
    const lines = [text.slice(start, at - 1)]
    while (at < text.length && lines.length < MAX_BLOCK_LINES) {
      const line = nextLine()
      if (at + line.length - start > MAX_BLOCK_LENGTH || !belongs(line)) break
      lines.push(line)
      at += line.length + 1
    }
    return lines
  }

  while (at < text.length) {
    const start = at
    const line = nextLine()
    at += line.length + 1
    if (!line.trim()) continue
    if (isSettled) offsets.push(start)
    if (line.length > MAX_BLOCK_LENGTH) {
      at = start + MAX_BLOCK_LENGTH
      blocks.push({ kind: 'paragraph', spans: parseMarkdownInline(text.slice(start, at)) })
      continue
    }
    const fence = FENCE.exec(line)
    const [, marks, title = ''] = HEADING.exec(line) ?? []
    const marker = [BULLET_ITEM, ORDERED_ITEM].find((item) => item.test(line))
    if (fence) {
      const [, indentation = '', marks = '', info = ''] = fence
      const lang = info.trim().split(/\s/)[0] || null
      const end = findClosingFence(text, at, { marks, lang, isQuoted: indentation.includes('>') })
      const code = removeIndentation(text.slice(at, Math.max(at, end.start - 1)), indentation)
      blocks.push({ kind: 'code', lang, code })
      at = end.next
      isSettled &&= end.isSettled
    } else if (marks) {
      blocks.push({ kind: 'heading', level: marks.length, spans: parseMarkdownInline(title) })
    } else if (marker) {
      const lines = takeLines(start, (next) => marker.test(next))
      const number = marker === ORDERED_ITEM ? Number(/\d{1,9}/.exec(line)) : null
      const items = lines.map((item) => parseMarkdownInline(item.replace(marker, '')))
      blocks.push({ kind: 'list', start: number, items })
    } else {
      const lines = takeLines(start, (next) => !PARAGRAPH_ENDS.some((end) => end.test(next)))
      blocks.push({ kind: 'paragraph', spans: parseMarkdownInline(lines.join('\n')) })
    }
  }
  return blocks
}

function lineEndAfter(text: string, offset: number) {
  const end = text.indexOf('\n', offset)
  return end < 0 ? text.length : end
}

interface OpenFence {
  marks: string
  lang: string | null
  isQuoted: boolean
}

/**
 * Returns where the line begins that closes the code at `start`, and where the text goes on. Both are behind the text if
 * there is none. Another tagged fence closes the code too, because a closing fence can be missing. It opens the next
 * code if it has a closing fence itself, which may be yet to come. In markdown, tagged fences are part of the code.
 */
function findClosingFence(text: string, start: number, { marks, lang, isQuoted }: OpenFence) {
  const [mark = ''] = marks
  const margin = isQuoted ? '[^\\S\\n]*(?:>[^\\S\\n]*)*' : '[^\\S\\n]*'
  const fence = new RegExp(`(?<![^\\n])${margin}${mark}{${marks.length},}([^\\s${mark}]*)`, 'g')
  const findNext = (from: number) => {
    fence.lastIndex = from
    const found = fence.exec(text)
    if (!found) return undefined
    const { index, 1: tag = '' } = found
    const lineEnd = lineEndAfter(text, fence.lastIndex)
    // Some replies go on in the line of the closing fence.
    const isFollowedByText = text.slice(fence.lastIndex, lineEnd).trim() !== ''
    const next = isFollowedByText ? fence.lastIndex - tag.length : lineEnd + 1
    return { start: index, next, isTagged: tag !== '' && !isFollowedByText }
  }

  const isMarkdown = /^(md|markdown)$/i.test(lang ?? '')
  let found = findNext(start)
  for (let depth = 1; isMarkdown && found; found = findNext(found.next)) {
    depth += found.isTagged ? 1 : -1
    if (depth === 0) break
  }
  if (!found) return { start: text.length + 1, next: text.length + 1, isSettled: true }
  const following = found.isTagged ? findNext(found.next) : undefined
  return {
    start: found.start,
    next: following?.isTagged === false ? found.start : found.next,
    isSettled: !found.isTagged || following !== undefined,
  }
}

/** Code in a list item is indented like its fence, unless its first line shows that it isn't. */
function removeIndentation(code: string, indentation: string): string {
  if (indentation === '') return code
  if (indentation.includes('>')) return code.replace(/(?<![^\n])[^\S\n]*> ?/g, '')
  const space = indentation.startsWith('\t') ? '\t' : ' '
  const first = new RegExp(`^(?:\\s*\\n)?(${space}{1,${indentation.length}})`).exec(code)?.[1]
  return first ? code.replace(new RegExp(`(?<![^\\n])${space}{1,${first.length}}`, 'g'), '') : code
}

/** Short, because a growing block is drawn again as a whole. */
const PLAIN_BLOCK_LENGTH = 2000

/** Returns the text as paragraphs without any markup, split between lines. */
export function plainBlocks(text: string, offsets: number[]): Block[] {
  const blocks: Block[] = []
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = start + PLAIN_BLOCK_LENGTH
    const lineEnd = end < text.length ? text.lastIndexOf('\n', end - 1) : -1
    if (lineEnd > start) end = lineEnd + 1
    offsets.push(start)
    blocks.push({ kind: 'paragraph', spans: [{ kind: 'text', text: text.slice(start, end) }] })
  }
  return blocks
}

export function parseMarkdownInline(text: string): Span[] {
  const spans: Span[] = []
  const findLinkEnd = createLinkScanner(text)
  let plainStart = 0
  MARKED.lastIndex = 0
  for (let match = MARKED.exec(text); match && spans.length < MAX_SPANS; match = MARKED.exec(text)) {
    const end = match[0] === '[' ? findLinkEnd(match.index) : MARKED.lastIndex
    if (end === undefined) continue
    if (match.index > plainStart) spans.push({ kind: 'text', text: text.slice(plainStart, match.index) })
    spans.push(parseMarkedSpan(text.slice(match.index, end)))
    plainStart = MARKED.lastIndex = end
  }
  if (plainStart < text.length) spans.push({ kind: 'text', text: text.slice(plainStart) })
  return spans
}

function parseMarkedSpan(token: string): Span {
  if (token[0] === '[') return parseMarkdownLink(token)
  if (token[0] === '`') return { kind: 'code', text: codeOf(token) }
  if (token[0] === token[1]) return { kind: 'bold', text: token.slice(2, -2) }
  return { kind: 'italic', text: token.slice(1, -1) }
}

/** Code that has backticks itself is between longer runs of them, and often between spaces. */
function codeOf(token: string): string {
  const [marks = ''] = /^`+/.exec(token) ?? []
  const code = token.slice(marks.length, -marks.length)
  return marks.length > 1 ? (/^ (.+) $/.exec(code)?.[1] ?? code) : code
}

/** Only web addresses become links; any other token stays text. */
function parseMarkdownLink(token: string): Span {
  const textEnd = token.indexOf(']')
  const href = token.slice(textEnd + 2, -1).trim()
  if (!/^https?:\/\//i.test(href)) return { kind: 'text', text: token }
  return { kind: 'link', text: token.slice(1, textEnd), href }
}

/** Returns a function that finds the end of the link opened at an offset. Offsets must ascend. */
function createLinkScanner(text: string) {
  // Reusing the delimiters found earlier keeps a text full of unclosed links from taking quadratic time.
  let textEnd = -1
  let addressEnd = -1

  function find(delimiter: string, from: number) {
    let at = from
    while (at < text.length && text[at] !== delimiter && text[at] !== '\n') at++
    return at
  }

  return (start: number) => {
    if (textEnd < start) textEnd = find(']', start)
    if (!text.startsWith('](', textEnd)) return undefined
    if (addressEnd < textEnd) addressEnd = find(')', textEnd)
    return text[addressEnd] === ')' ? addressEnd + 1 : undefined
  }
}
