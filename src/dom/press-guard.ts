import { isFocusClaim } from './focus-claim'
import { isCharacter } from './is-character'

/** Presses that follow each other faster belong together: no one has read what has appeared in between. */
const SERIES_PAUSE_MS = 500
/** How far the pointer may move between the clicks of a double click, in pixels. */
const DOUBLE_CLICK_REACH = 8
const MODIFIERS = ['Control', 'Shift', 'Alt', 'AltGraph', 'Meta', 'CapsLock']

/** Text can also be typed on a control that passes it on to a field. */
const TEXT = `[data-passes-text], textarea, [contenteditable]:not([contenteditable="false"]), [role="textbox"], input:not([type]),
  input:is([type="text"], [type="search"], [type="password"], [type="number"])`
const ROW = '.row, [role="option"], [role="treeitem"], [role="tab"], [role^="menuitem"]'
const BUTTON = 'button, a, summary, [role="button"]'
/** A code lens runs a test or opens a list. */
const SINGLE_PRESS = '[data-single-press], .codelens-decoration *'
/** Where letters select a row. */
const LIST = `${ROW}, select, [role="menu"], [role="tree"], [role="listbox"]`
/** Where a click does something else than in a text. One on a toast or beside a dialog closes it. */
const CONTROL = `${LIST}, ${BUTTON}, input:not(${TEXT}), [role="checkbox"], .xpp-toast, .dialog-backdrop`
/** A press hits the nearest of these, or else the bare ground. A dialog is ground inside its backdrop. */
const TARGET = `${TEXT}, ${CONTROL}, dialog, [role="dialog"]`

/** What a press has hit, as it was then. */
interface Hit {
  element: Element
  label: string
}

/** Quick presses of the mouse button, or of Enter and Space. */
interface Series {
  first: Hit
  /** When the page has handled the last press. */
  at: number
}

/**
 * Makes a press count only for what was there when it began. The second click of a double click, and an Enter or Space
 * that is held or quickly pressed again, do nothing if they hit something else than the first press: a dialog, row or
 * document that has just appeared, or a button that has another label now. On a button with `data-single-press`, or on
 * a code lens, they never count. Between texts and the space around them all clicks count, so that they select words and
 * lines. Events from code always do.
 *
 * Call this before other listeners are added. Events don't reveal the elements in `closedRoot`, so pass it.
 */
export function guardPresses(closedRoot?: ShadowRoot): void {
  let clicks: (Series & { x: number; y: number }) | undefined
  let ignoresClick = false
  /** `pressed` is the key of the last press; undefined while text is being typed, which began at `first`. */
  let keys: (Series & { pressed?: string }) | undefined
  let ignoredKey: string | undefined

  window.addEventListener('pointerdown', beginClick, true)
  for (const type of ['mousedown', 'pointerup', 'mouseup', 'click', 'auxclick', 'dblclick'] as const)
    window.addEventListener(type, continueClick, true)
  window.addEventListener('keydown', beginKey, true)
  window.addEventListener('keyup', endKey, true)

  function beginClick(event: PointerEvent) {
    if (!event.isTrusted) return
    keys = undefined
    const { clientX: x, clientY: y } = event
    const hit = findHit(event)
    const isNear = clicks && Math.hypot(x - clicks.x, y - clicks.y) <= DOUBLE_CLICK_REACH
    const first = isNear && isQuick(event, clicks) ? clicks!.first : hit
    ignoresClick = !isSame(first, hit) && !takesQuickPress(hit) && (isControl(first) || isControl(hit))
    clicks = { first: ignoresClick ? first : hit, x, y, at: performance.now() }
    if (ignoresClick) ignore(event)
  }

  function continueClick(event: MouseEvent) {
    // Clicks by key or by a screen reader have no count.
    if (ignoresClick && event.isTrusted && (event.detail > 0 || event.type !== 'click')) ignore(event)
  }

  function beginKey(event: KeyboardEvent) {
    const { key, repeat } = event
    if (!event.isTrusted || event.isComposing || MODIFIERS.includes(key)) return
    ignoredKey = undefined
    const isTyped = isCharacter(event)
    // With any other key the user goes on to something else.
    if (!isTyped && key !== 'Enter') return void (keys = clicks = undefined)

    const hit = findHit(event)
    const isText = hit.element.matches(TEXT)
    const at = performance.now()
    const series = repeat || isQuick(event, keys) ? keys : undefined
    if (isTyped && isText && series?.pressed !== key) return void (keys = { first: hit, at })
    if (key !== 'Enter' && key !== ' ') {
      // In a list, letters select a row. Elsewhere they are the rest of a text that was begun in another place.
      keys = hit.element.matches(LIST) ? undefined : { first: series?.first ?? hit, at }
      return
    }
    let counts = !repeat
    if (series?.pressed)
      counts = isSame(series.first, hit) || (!repeat && (takesQuickPress(hit) || isGoToLine(series.first)))
    else if (series) counts = isText && goesOn(series.first, hit)
    if (counts) keys = { first: hit, pressed: key, at }
    else {
      if (series) series.at = at
      ignoredKey = key
      ignore(event)
    }
  }

  function endKey(event: KeyboardEvent) {
    if (!event.isTrusted) return
    // What the press does can block the page, and so delay this event.
    if (keys?.pressed === event.key) keys.at = performance.now()
    if (ignoredKey === event.key) ignore(event)
  }

  function findHit(event: MouseEvent | KeyboardEvent): Hit {
    let target = event.composedPath()[0] as Element
    if (target === closedRoot?.host) {
      const inner =
        event instanceof MouseEvent
          ? closedRoot.elementFromPoint(event.clientX, event.clientY)
          : closedRoot.activeElement
      target = inner ?? target
    }
    const element = target.closest(TARGET) ?? target
    return { element, label: event instanceof MouseEvent ? labelOf(element) : enteredLabel(element) }
  }
}

const isControl = ({ element }: Hit) => element.matches(CONTROL)

/** For an element that the first press has brought to where the second one is meant for it. */
const takesQuickPress = ({ element }: Hit) => element.closest('[data-quick-press]') !== null

/** Whether Enter has put the cursor into the line that the user has typed, where the next Enter is meant for the text. */
const isGoToLine = ({ element, label }: Hit) =>
  element.matches('.quick-input-widget input') && label.startsWith(':')

/** Whether a text is typed on in the same field. What is typed while a document loads goes on in the document. */
const goesOn = (first: Hit, { element }: Hit) => first.element === element || isFocusClaim(first.element)

/** Whether a press began while the user can't have seen yet what the last one has done. */
const isQuick = ({ timeStamp }: Event, series: Series | undefined) =>
  series !== undefined && timeStamp - series.at < SERIES_PAUSE_MS

function isSame(first: Hit, hit: Hit): boolean {
  // What the first press has started would refuse a second one, or fail again.
  if (first !== hit && hit.element.matches(SINGLE_PRESS)) return false
  const isRow = hit.element.matches(ROW)
  if (first.element === hit.element) return isRow || first.label === hit.label
  // Opening a document or a branch can draw the row anew.
  return isRow && !first.element.isConnected && first.label === hit.label
}

function labelOf(element: Element): string {
  const text = () => [element.textContent, element.ariaLabel, element.getAttribute('title')].join('\n')
  if (element.matches(ROW)) {
    const { left, top } = element.getBoundingClientRect()
    // Lists whose rows change while they are shown name them.
    return `${(element as HTMLElement).dataset.item ?? text()}\n${Math.round(left)} ${Math.round(top)}`
  }
  return element.matches(BUTTON) ? text() : ''
}

/** What Enter does in a field depends on its text and on the row that is active in its list. */
function enteredLabel(element: Element): string {
  if (!(element instanceof HTMLInputElement)) return labelOf(element)
  const option = document.getElementById(element.getAttribute('aria-activedescendant') ?? '')
  return `${element.value}\n${option?.textContent}`
}

function ignore(event: Event) {
  event.preventDefault()
  event.stopImmediatePropagation()
}
