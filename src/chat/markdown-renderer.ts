import './markdown-renderer.css'
import { h } from '../dom/h'
import { createCodeBlock } from './code-block'
import { type Block, parseMarkdownBlocks, plainBlocks, type Span } from './markdown'
import { createChildPatcher, type ItemView } from './patch-children'

/** The rest is shown without formatting: with more elements outside of code, every layout would block the page. */
const MAX_ELEMENTS = 5000
/** Lower blocks are laid out quickly, and there can be thousands of them. */
const MIN_SKIPPED_HEIGHT = 300
const PLAIN_NOTICE: Block = {
  kind: 'paragraph',
  spans: [{ kind: 'italic', text: 'The rest of this long reply is shown without formatting.' }],
}

/**
 * Returns a function that shows markdown in `bubble`. The text may only grow between calls, so that each call parses and
 * draws only its last blocks.
 */
export function createMarkdownRenderer(bubble: HTMLElement): (text: string) => void {
  const showBlocks = createChildPatcher(bubble, createBlockView, keyOfBlock)
  let finalBlocks = 0
  let finalLength = 0
  let finalElements = 0
  let isPlain = false
  return (text) => {
    if (!isPlain && finalElements > MAX_ELEMENTS) {
      isPlain = true
      showBlocks([PLAIN_NOTICE], finalBlocks++)
    }
    const offsets: number[] = []
    const blocks = (isPlain ? plainBlocks : parseMarkdownBlocks)(text.slice(finalLength), offsets)
    showBlocks(blocks, finalBlocks)
    // The last line can still become an item of the list before it.
    const added = Math.max(0, Math.min(blocks.length - 2, offsets.length - 1))
    for (const end = finalBlocks + added; finalBlocks < end; finalBlocks++) {
      const block = bubble.children[finalBlocks] as HTMLElement
      finalElements += 1 + block.querySelectorAll(':not(code *)').length
      skipLayoutWhileHidden(block)
    }
    finalLength += offsets[added] ?? 0
  }
}

/** With a long reply, each change of the panel's width would otherwise take a second. */
function skipLayoutWhileHidden(block: HTMLElement) {
  if (block.offsetHeight < MIN_SKIPPED_HEIGHT) return
  block.style.containIntrinsicHeight = `auto ${block.offsetHeight}px`
  block.style.contentVisibility = 'auto'
}

/** A block of code can be long, and converting it to JSON takes longer than comparing it. */
function keyOfBlock(block: Block) {
  return block.kind === 'code' ? `${block.lang}\n${block.code}` : JSON.stringify(block)
}

function createBlockView(block: Block): ItemView<Block> {
  switch (block.kind) {
    case 'paragraph':
      return { element: renderSpans(h('div', { className: 'chat-md-p' }), block.spans) }
    case 'heading':
      return {
        element: renderSpans(h('div', { className: `chat-md-h chat-md-h${block.level}` }), block.spans),
      }
    case 'list': {
      const { start } = block
      const className = 'chat-md-list'
      const element = start === null ? h('ul', { className }) : h('ol', { className, start })
      const showItems = createChildPatcher<Span[]>(element, (spans) => ({
        element: renderSpans(h('li'), spans),
      }))
      showItems(block.items)
      return {
        element,
        update(next) {
          if (next.kind !== 'list' || next.start !== start) return false
          showItems(next.items)
          return true
        },
      }
    }
    case 'code': {
      const { element, show } = createCodeBlock(block.lang)
      show(block.code)
      return {
        element,
        update(next) {
          if (next.kind !== 'code' || next.lang !== block.lang) return false
          show(next.code)
          return true
        },
      }
    }
  }
}

function renderSpans(element: HTMLElement, spans: Span[]) {
  for (const span of spans) element.append(renderSpan(span))
  return element
}

function renderSpan(span: Span) {
  switch (span.kind) {
    case 'text':
      return span.text
    case 'bold':
      return h('strong', {}, span.text)
    case 'italic':
      return h('em', {}, span.text)
    case 'code':
      return h('code', { className: 'chat-md-inline-code' }, span.text)
    case 'link': {
      // The model chooses the address, so it is shown but never opened, not even by a middle click.
      const ignore = (event: Event) => event.preventDefault()
      const { href, text } = span
      const props = { href, title: href, rel: 'noreferrer noopener', onclick: ignore, onauxclick: ignore }
      return h('a', { className: 'chat-md-link', draggable: false, ...props }, text)
    }
  }
}
