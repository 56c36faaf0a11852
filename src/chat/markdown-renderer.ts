import './markdown-renderer.css'
import { h } from '../dom/h'
import { createCodeBlock } from './code-block'
import { type Block, parseMarkdownBlocks, type Span } from './markdown'
import { createChildPatcher, type ItemView } from './patch-children'

/** Returns a function that shows markdown in `bubble`. Each call redraws only the blocks that changed. */
export function createMarkdownRenderer(bubble: HTMLElement): (text: string) => void {
  const showBlocks = createChildPatcher(bubble, createBlockView)
  return (text) => showBlocks(parseMarkdownBlocks(text))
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
