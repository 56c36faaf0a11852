import { oncePerFrame } from '../dom/once-per-frame'

/**
 * While the bar is too narrow for all segments, omits the least important ones instead of truncating several.
 * `expendable` lists those that may be omitted, the least important one first.
 */
export function fitSegments(bar: HTMLElement, expendable: () => HTMLElement[]): void {
  const fitSoon = oncePerFrame(() => fit(bar, expendable()))
  new ResizeObserver(fitSoon).observe(bar)
  const changes = { subtree: true, childList: true, characterData: true, attributeFilter: ['hidden'] }
  new MutationObserver(fitSoon).observe(bar, changes)
}

function fit(bar: HTMLElement, expendable: HTMLElement[]) {
  for (const segment of expendable) segment.classList.remove('status-omitted')
  bar.classList.add('status-measured')
  const ends = [...bar.querySelectorAll(':scope > * > *')].map((segment) => rightEdge(segment))
  let missing = Math.max(...ends) - rightEdge(bar) + Number.parseFloat(getComputedStyle(bar).paddingRight)
  const widths = expendable.map((segment) => segment.getBoundingClientRect().width)
  bar.classList.remove('status-measured')
  for (const [index, segment] of expendable.entries()) {
    if (missing <= 0) return
    segment.classList.add('status-omitted')
    missing -= widths[index]!
  }
}

const rightEdge = (element: Element) => element.getBoundingClientRect().right
