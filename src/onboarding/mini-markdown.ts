/*
 * Turns a small subset of Markdown into elements, one line at a time, carrying only the open list
 * and the open code block from line to line. Text is added as text nodes, so HTML in the notes
 * appears literally.
 */
import { h } from '../dom/h'

const HEADING_TAGS = ['h2', 'h3', 'h4', 'h5'] as const
const INLINE_SPAN = /\*\*(.+?)\*\*|\*([^*]+)\*|`([^`]+)`|\[([^\][]+)\]\([^()]*\)/g

/**
 * Renders headings, bulleted lists, code blocks and inline spans; every other line is a paragraph. Other markup is
 * shown literally, and a link shows only its text.
 */
export function renderMiniMarkdown(container: HTMLElement, text: string): void {
  container.replaceChildren()
  let codeBlock: HTMLElement | null = null
  let list: HTMLElement | null = null

  for (const rawLine of text.split(/\r?\n/)) {
    const line = rawLine.trimEnd()
    const [, item] = /^[-*]\s+(.*)/.exec(line) ?? []
    const [, marks = '', title = ''] = /^(#{1,4})\s+(.*)/.exec(line) ?? []
    // "##" gives index 1, an h3. Without marks the index is -1 and the tag undefined, so the line
    // falls through to the paragraph case.
    const headingTag = HEADING_TAGS[marks.length - 1]
    // Any other line ends the list, even a blank one, so items after a gap start a new list.
    if (item === undefined) list = null

    // A fence toggles the block, and text after the backticks is dropped. A block that is never
    // closed takes in the rest of the notes.
    if (line.startsWith('```')) codeBlock = codeBlock ? null : container.appendChild(h('pre'))
    else if (codeBlock) codeBlock.append(`${rawLine}\n`)
    else if (item !== undefined) {
      list ??= container.appendChild(h('ul'))
      list.append(h('li', {}, ...inlineSpans(item)))
    } else if (headingTag) container.append(h(headingTag, {}, ...inlineSpans(title)))
    else if (line) container.append(h('p', {}, ...inlineSpans(line)))
  }
}

function inlineSpans(text: string): (Node | string)[] {
  const nodes: (Node | string)[] = []
  let end = 0
  for (const match of text.matchAll(INLINE_SPAN)) {
    nodes.push(text.slice(end, match.index), spanOf(match))
    end = match.index + match[0].length
  }
  return [...nodes, text.slice(end)]
}

/**
 * Each pattern requires at least one character, so the group that matched is never empty and can
 * be tested for truth.
 */
function spanOf([, bold, emphasis, code, link]: RegExpMatchArray): HTMLElement {
  if (bold) return h('strong', {}, bold)
  if (emphasis) return h('em', {}, emphasis)
  if (code) return h('code', {}, code)
  return h('span', { className: 'markdown-link', textContent: link })
}
