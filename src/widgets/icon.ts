import closeSvg from '@vscode/codicons/src/icons/close.svg?raw'
import resetSvg from '@vscode/codicons/src/icons/discard.svg?raw'
import refreshSvg from '@vscode/codicons/src/icons/refresh.svg?raw'
import { classNames } from '../dom/class-names'
import { h } from '../dom/h'

/**
 * A 16 px drawing or a text symbol. `svg` is markup bundled with the program, never outside text; normally a codicon:
 * `import svg from '@vscode/codicons/src/icons/refresh.svg?raw'`. The codicon font is not used, because the code
 * editor registers its own version of it under the same name.
 */
export type Icon = { svg: string } | GlyphIcon

type GlyphIcon = { glyph: string; className?: string; tooltip?: string }

/** Closes, dismisses, or removes a row. */
export const closeIcon: Icon = { svg: closeSvg }
export const refreshIcon: Icon = { svg: refreshSvg }
/** Restores the default value. */
export const resetIcon: Icon = { svg: resetSvg }

const parsedIcons = new Map<string, Element>()

/** Turns the element of one glyph into another, which costs much less than replacing it. */
export function setGlyph(element: HTMLElement, { glyph, className, tooltip }: GlyphIcon): void {
  element.className = classNames('glyph-icon', className)
  element.textContent = glyph
  if (tooltip) element.title = tooltip
  else element.removeAttribute('title')
}

export function createIcon(icon: Icon): Element {
  if ('glyph' in icon) {
    const element = h('span')
    setGlyph(element, icon)
    return element
  }
  let parsed = parsedIcons.get(icon.svg)
  if (!parsed) {
    parsed = h('template', { innerHTML: icon.svg }).content.firstElementChild!
    parsed.classList.add('svg-icon')
    parsed.ariaHidden = 'true'
    parsedIcons.set(icon.svg, parsed)
  }
  return document.importNode(parsed, true)
}
