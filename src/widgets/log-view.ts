import './log-view.css'
import { h } from '../dom/h'
import type { Tone } from './status-line'

export interface LogView {
  /** The scrolling element. Its `textContent` is always the whole log, line feeds included. */
  readonly element: HTMLElement
  /**
   * Appends the text exactly as given; it need not end with a line feed. The log stays at its end, or where the user has
   * scrolled to.
   */
  append(text: string, tone?: Tone): void
  /** Appends a text without line feeds that can be clicked. */
  appendLink(text: string, onclick: () => void): void
  clear(): void
}

/**
 * The log is split into blocks of this many lines, or fewer if they are long; the browser lays out only the blocks near
 * the viewport.
 */
const BLOCK_LINES = 100
const BLOCK_LENGTH = 20_000

/** Streamed output in a monospace font. The cost of appending does not depend on the length of the log. */
export function createLogView(label: string): LogView {
  const blocks = h('div', { className: 'log-view-blocks' })
  // Not a live region: a screen reader would read out a whole build.
  const element = h(
    'div',
    { className: 'log-view', role: 'log', ariaLive: 'off', ariaLabel: label, tabIndex: 0 },
    blocks,
  )
  /** The last block, while it has room for more lines. */
  let openBlock: HTMLElement | undefined
  let freeLines = 0
  let freeLength = 0

  function currentBlock() {
    if (!openBlock) {
      openBlock = blocks.appendChild(h('div'))
      freeLines = BLOCK_LINES
      freeLength = BLOCK_LENGTH
    }
    return openBlock
  }

  function append(text: string, tone?: Tone) {
    for (let start = 0; start < text.length; ) {
      const block = currentBlock()
      let end = start
      let isFull = false
      while (!isFull && end < text.length) {
        const lineStart = end
        const lineEnd = text.indexOf('\n', lineStart) + 1
        // A line is divided only if it is much longer than a block.
        end = Math.min(lineEnd || text.length, lineStart + freeLength + BLOCK_LENGTH)
        freeLength -= end - lineStart
        if (end === lineEnd) freeLines--
        isFull = freeLength <= -BLOCK_LENGTH || (end === lineEnd && (freeLines === 0 || freeLength <= 0))
      }
      const part = text.slice(start, end)
      block.append(tone ? h('span', { className: `text-${tone}` }, part) : part)
      if (isFull) openBlock = undefined
      start = end
    }
  }

  blocks.style.setProperty('--block-lines', `${BLOCK_LINES}`)
  return {
    element,
    append,
    appendLink(text, onclick) {
      currentBlock().append(h('button', { type: 'button', className: 'log-link', onclick }, text))
    },
    clear() {
      blocks.replaceChildren()
      openBlock = undefined
    },
  }
}
