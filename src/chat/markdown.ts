// The markdown subset of chat replies. Any prefix of a reply is valid input, and parsing takes linear time.

export type Span =
  { kind: 'text' | 'code' | 'bold' | 'italic'; text: string } | { kind: 'link'; text: string; href: string }

export type Block =
  | { kind: 'code'; lang: string | null; code: string }
  | { kind: 'heading'; level: number; spans: Span[] }
  /** `start` is the first number of an ordered list, which may continue an earlier one; null for bullets. */
  | { kind: 'list'; start: number | null; items: Span[][] }
  | { kind: 'paragraph'; spans: Span[] }

const FENCE = /^```([\w-]*|x\+\+)\s*$/
const HEADING = /^(#{1,6})\s+(.*)$/s
const BULLET_ITEM = /^\s*[-*+]\s+/
const ORDERED_ITEM = /^\s*\d+[.)]\s+/
const PARAGRAPH_ENDS = [/^\s*$/, FENCE, HEADING, BULLET_ITEM, ORDERED_ITEM]

/** Inline code, the start of a link, bold or italic. An underscore inside a name is not a marker. */
const MARKED = /`[^`\n]*`|\[|\*\*[^*\n]+\*\*|\*[^*\n]+\*|(?<![\p{L}\p{N}_])(__?)[^_\n]+\1(?![\p{L}\p{N}_])/gu

/** A longer paragraph or bullet list continues in another block, so that a growing one isn't drawn again as a whole. */
const MAX_BLOCK_LENGTH = 10_000

/** `offsets` receives the start of each block. */
export function parseMarkdownBlocks(text: string, offsets: number[] = []): Block[] {
  const lines = text.split('\n')
  const blocks: Block[] = []
  let index = 0
  let offset = 0

  function takeWhile(belongs: (line: string) => boolean) {
    const start = index
    while (index < lines.length && belongs(lines[index]!)) offset += lines[index++]!.length + 1
    return lines.slice(start, index)
  }

  while (index < lines.length) {
    const line = lines[index++]!
    const start = offset
    const fits = (next: string) => offset + next.length - start <= MAX_BLOCK_LENGTH
    offset += line.length + 1
    if (!line.trim()) continue
    offsets.push(start)
    const fence = FENCE.exec(line)
    const [, marks, title = ''] = HEADING.exec(line) ?? []
    const marker = [BULLET_ITEM, ORDERED_ITEM].find((item) => item.test(line))
    if (fence) {
      const code = takeWhile((next) => !FENCE.test(next)).join('\n')
      blocks.push({ kind: 'code', lang: fence[1] || null, code })
      offset += (lines[index++]?.length ?? 0) + 1
    } else if (marks) {
      blocks.push({ kind: 'heading', level: marks.length, spans: parseMarkdownInline(title) })
    } else if (marker) {
      // Numbers would start again in another block.
      const belongs = (next: string) => marker.test(next) && (marker === ORDERED_ITEM || fits(next))
      const itemLines = [line, ...takeWhile(belongs)]
      const number = marker === ORDERED_ITEM ? Number(/\d{1,9}/.exec(line)) : null
      const items = itemLines.map((item) => parseMarkdownInline(item.replace(marker, '')))
      blocks.push({ kind: 'list', start: number, items })
    } else if (line.length > MAX_BLOCK_LENGTH) {
      lines[--index] = line.slice(MAX_BLOCK_LENGTH)
      offset = start + MAX_BLOCK_LENGTH
      blocks.push({ kind: 'paragraph', spans: parseMarkdownInline(line.slice(0, MAX_BLOCK_LENGTH)) })
    } else {
      const rest = takeWhile((next) => fits(next) && !PARAGRAPH_ENDS.some((end) => end.test(next)))
      blocks.push({ kind: 'paragraph', spans: parseMarkdownInline([line, ...rest].join('\n')) })
    }
  }
  return blocks
}

/** Returns the text as paragraphs without any markup, split between lines. */
export function plainBlocks(text: string, offsets: number[]): Block[] {
  const blocks: Block[] = []
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = start + MAX_BLOCK_LENGTH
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
  for (let match = MARKED.exec(text); match; match = MARKED.exec(text)) {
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
  if (token[0] === '`') return { kind: 'code', text: token.slice(1, -1) }
  if (token[0] === token[1]) return { kind: 'bold', text: token.slice(2, -2) }
  return { kind: 'italic', text: token.slice(1, -1) }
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
