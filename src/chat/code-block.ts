import { createDebounce } from '@tarn-forge/common/debounce'
import { h } from '../dom/h'
import { toolButton } from '../widgets/buttons'
import { createChildPatcher } from './patch-children'
import { type CodeToken, tokenizeXppForChat } from './xpp-highlight'

const CODE_COLLAPSE_LINES = 24
const COPY_FEEDBACK_MS = 1200
/** Longer code is shown without colors, which take an element for each word. */
const MAX_COLORED_LENGTH = 100_000
/** Code is drawn in chunks of this many lines, so that a growing block lays out only its last chunk again. */
const CHUNK_LINES = 50

/** A fenced code block whose code can grow while the user copies or expands it. */
export function createCodeBlock(lang: string | null) {
  let code = ''
  let lineCount = 0
  let expanded = false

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
    show(newCode: string) {
      code = newCode
      lineCount = code.split('\n').length
      const isColored = (lang === 'xpp' || lang === 'x++') && code.length <= MAX_COLORED_LENGTH
      showChunks(splitIntoChunks(isColored ? tokenizeXppForChat(code) : [{ text: code }]))
      updateFolding()
    },
  }

  function updateFolding() {
    const isLong = lineCount > CODE_COLLAPSE_LINES
    element.classList.toggle('chat-code-collapsed', isLong && !expanded)
    expander.textContent = expanded ? 'Show less' : `Show more (${lineCount} lines)`
    expander.ariaExpanded = String(expanded)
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

function splitIntoChunks(tokens: CodeToken[]) {
  const chunks: CodeToken[][] = [[]]
  let lines = 0
  for (const { text, cls } of tokens) {
    let start = 0
    for (let end = text.indexOf('\n') + 1; end > 0; end = text.indexOf('\n', end) + 1) {
      if (++lines % CHUNK_LINES !== 0) continue
      chunks.at(-1)!.push({ text: text.slice(start, end), cls })
      chunks.push([])
      start = end
    }
    chunks.at(-1)!.push({ text: text.slice(start), cls })
  }
  return chunks
}

function renderChunk(tokens: CodeToken[]) {
  const chunk = h('span', { className: 'chat-code-chunk' })
  for (const { text, cls } of tokens)
    chunk.append(cls ? h('span', { className: `chat-tok-${cls}` }, text) : text)
  return chunk
}
