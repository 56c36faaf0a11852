/*
 * Draws a fenced code block that is passed its whole code again as it grows. `show` turns the code
 * into tokens, splits them into chunks and hands these to the child patcher, which builds their
 * elements with `renderChunk`. `done` carries over between calls how much at the start is settled,
 * so later calls split just the rest. The same pass counts the lines, which decide whether the
 * block is folded.
 */
import { createDebounce } from '@tarn-forge/common/debounce'
import { h } from '../dom/h'
import { toolButton } from '../widgets/buttons'
import { createChildPatcher } from './patch-children'
import { type CodeToken, tokenizeXppForChat } from './xpp-highlight'

const CODE_COLLAPSE_LINES = 24
const COPY_FEEDBACK_MS = 1200
/** The rest of longer code is shown without colors, which take an element for each word. */
const MAX_COLORED_LENGTH = 50_000
/** Code is drawn in chunks, so that a growing block lays out only its last chunks again. A longer line is broken. */
const CHUNK_LINES = 50
const CHUNK_LENGTH = 10_000

/** A fenced code block whose code can grow while the user copies or expands it. */
export function createCodeBlock(lang: string | null) {
  let code = ''
  let expanded = false
  /** The chunks that no longer change. */
  let done = { chunks: 0, length: 0, lines: 0 }
  let lineCount = 0

  const copyButton = toolButton('Copy', {
    className: 'chat-code-copy',
    title: 'Copy the code block',
    onclick: copy,
  })
  const resetCopyButton = createDebounce(() => copyButton.replaceChildren('Copy'), COPY_FEEDBACK_MS)
  const codeElement = h('code')
  const expander = h('button', {
    className: 'chat-code-expander note',
    onclick() {
      expanded = !expanded
      updateFolding()
    },
  })
  const element = h(
    'div',
    { className: 'chat-code' },
    h(
      'div',
      { className: 'chat-code-header' },
      h('span', { className: 'chat-code-lang' }, lang ?? 'code'),
      copyButton,
    ),
    h('pre', { className: 'chat-code-pre' }, codeElement),
  )
  const showChunks = createChildPatcher<CodeToken[]>(codeElement, (tokens) => ({
    element: renderChunk(tokens),
  }))

  return {
    element,
    /** The code may only grow between calls, apart from the start of a closing fence. */
    show(newCode: string) {
      code = newCode
      const coloredLength = lang === 'xpp' || lang === 'x++' ? Math.min(code.length, MAX_COLORED_LENGTH) : 0
      // Colored code is tokenized from its start, so nothing counts as settled until `done`
      // reaches the colored length. X++ code growing from 3,000 to 3,200 characters is split anew;
      // past 50,000, settled chunks are kept.
      if (done.length < coloredLength) done = { chunks: 0, length: 0, lines: 0 }
      const colored = done.length === 0 ? tokenizeXppForChat(code.slice(0, coloredLength)) : []
      const plain = { text: code.slice(Math.max(done.length, coloredLength)) }
      const chunks = splitIntoChunks([...colored, plain])
      showChunks(
        chunks.map(({ tokens }) => tokens),
        done.chunks,
      )
      // Read before the loop moves `done` on, as the loop adds the lines of these same chunks.
      lineCount = done.lines + 1
      for (const [index, { length, lines }] of chunks.entries()) {
        lineCount += lines
        // The last two chunks stay open, since the last may be empty and the start of a closing
        // fence may still vanish. With 120 plain lines, split 50, 50 and 20, one chunk settles.
        if (index >= chunks.length - 2) continue
        done = { chunks: done.chunks + 1, length: done.length + length, lines: done.lines + lines }
      }
      updateFolding()
    },
  }

  function updateFolding() {
    const isLong = lineCount > CODE_COLLAPSE_LINES
    element.classList.toggle('chat-code-collapsed', isLong && !expanded)
    expander.textContent = expanded ? 'Show less' : `Show more (${lineCount} lines)`
    expander.ariaExpanded = String(expanded)
    // 24 lines show no button, 25 do. A button already in place isn't appended again, which would
    // drop its focus.
    if (!isLong) expander.remove()
    else if (!expander.parentNode) element.append(expander)
  }

  async function copy() {
    copyButton.textContent = await navigator.clipboard.writeText(code).then(
      () => 'Copied',
      () => 'Failed',
    )
    resetCopyButton.schedule()
  }
}

interface Chunk {
  tokens: CodeToken[]
  length: number
  /**
   * Counts newlines, so `show` adds 1 for the line after the last one.
   */
  lines: number
}

function splitIntoChunks(tokens: CodeToken[]): Chunk[] {
  let chunk: Chunk = { tokens: [], length: 0, lines: 0 }
  const chunks = [chunk]
  for (const { text, cls } of tokens) {
    let start = 0
    for (let at = 0; at < text.length; ) {
      // Without a further newline, `indexOf` gives -1, the sum is 0 and the line ends with the
      // token.
      const lineEnd = text.indexOf('\n', at) + 1 || text.length
      // A line of 25,000 characters in an empty chunk becomes pieces of 10,000, 10,000 and 5,000.
      const end = Math.min(lineEnd, at + CHUNK_LENGTH - chunk.length)
      chunk.length += end - at
      if (text[end - 1] === '\n') chunk.lines++
      at = end
      if (chunk.lines < CHUNK_LINES && chunk.length < CHUNK_LENGTH) continue
      // A token that crosses the border is cut, and both parts keep its class.
      chunk.tokens.push({ text: text.slice(start, at), cls })
      chunk = { tokens: [], length: 0, lines: 0 }
      chunks.push(chunk)
      start = at
    }
    if (start < text.length) chunk.tokens.push({ text: text.slice(start), cls })
  }
  return chunks
}

function renderChunk(tokens: CodeToken[]) {
  const chunk = h('span', { className: 'chat-code-chunk' })
  for (const { text, cls } of tokens)
    chunk.append(cls ? h('span', { className: `chat-tok-${cls}` }, text) : text)
  return chunk
}
