import './suggestion-field.css'
import { createCleanup } from '@tarn-forge/common/cleanup'
import { h } from '../dom/h'
import { listen } from '../dom/listen'
import { watchMenu } from './context-menu'
import type { Field } from './fields'
import { createOptionList } from './option-list'

export interface Suggestion {
  value: string
  detail?: string
}

export interface Suggestions {
  /** Replaces the suggestions; an open list is updated. */
  set(suggestions: readonly Suggestion[]): void
}

/** Only this many matches get a row, which keeps typing fast with any number of suggestions. */
const MAX_ROWS = 50
const LIST_GAP_PX = 3

/**
 * Adds a suggestion list to a text field. It opens on typing, a click or Arrow Down. Free text is always accepted:
 * Enter takes a suggestion only after the user has moved to it. Taking one raises "input" and "change".
 */
export function addSuggestions({ element, control: input }: Field<HTMLInputElement>): Suggestions {
  const list = createOptionList(input, `${input.id}-suggestions`, accept)
  let entries: { suggestion: Suggestion; searchText: string }[] = []
  /** The user has opened the list. This stays true while nothing matches, so that late suggestions appear. */
  let isRequested = false
  /** Set while the list is visible. */
  let removeListeners: (() => void) | undefined

  list.element.className = 'suggestion-list raised'
  list.element.tabIndex = -1
  // The focus stays in the input when a row or the scroll bar is pressed.
  list.element.onmousedown = (event) => event.preventDefault()
  element.append(list.element)
  hide()

  input.addEventListener('input', open)
  input.addEventListener('click', open)
  input.addEventListener('blur', close)
  input.addEventListener('keydown', (event) => {
    if (event.isComposing) return
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      event.preventDefault()
      if (list.element.hidden) open()
      list.move(event.key === 'ArrowDown' ? 1 : -1)
    } else if (event.key === 'Enter') {
      if (list.acceptActive()) event.preventDefault()
      close()
    }
  })

  return {
    set(suggestions) {
      entries = suggestions.map((suggestion) => ({ suggestion, searchText: suggestion.value.toLowerCase() }))
      if (isRequested) open()
    },
  }

  function open() {
    if (document.activeElement !== input) return
    isRequested = true
    const matches = findMatches(input.value.trim().toLowerCase())
    if (matches.length === 0) return hide()
    const rows = matches.slice(0, MAX_ROWS).map((item) => ({ element: suggestionRow(item), item }))
    const overflow = matches.length - rows.length
    const note = h('p', { className: 'empty-message' }, `${overflow} more — keep typing`)
    list.show(overflow > 0 ? [...rows, { element: note }] : rows, { activateFirst: false })
    list.element.hidden = false
    list.element.scrollTop = 0
    input.ariaExpanded = 'true'
    place()
    removeListeners ??= addListeners()
  }

  function close() {
    isRequested = false
    hide()
  }

  function hide() {
    removeListeners?.()
    removeListeners = undefined
    list.show([])
    list.element.hidden = true
    input.ariaExpanded = 'false'
  }

  function addListeners() {
    const cleanup = createCleanup()
    cleanup.add(watchMenu(element, close))
    cleanup.add(listen(window, 'resize', place))
    cleanup.add(listen(window, 'scroll', ({ target }) => target !== list.element && place(), true))
    return cleanup.dispose
  }

  /** Names that start with the query come before names that only contain it. */
  function findMatches(query: string): Suggestion[] {
    const starting: Suggestion[] = []
    const containing: Suggestion[] = []
    for (const { suggestion, searchText } of entries) {
      const position = searchText.indexOf(query)
      if (position === 0) starting.push(suggestion)
      else if (position > 0) containing.push(suggestion)
    }
    return starting.concat(containing)
  }

  /** Places the list below the input, or above it when it does not fit below and there is more room above. */
  function place() {
    const { left, top, bottom, width } = input.getBoundingClientRect()
    const { style } = list.element
    style.left = `${left}px`
    style.width = `${width}px`
    const height = list.element.offsetHeight + LIST_GAP_PX
    const roomBelow = window.innerHeight - bottom
    style.top = `${height > roomBelow && top > roomBelow ? top - height : bottom + LIST_GAP_PX}px`
  }

  function accept({ value }: Suggestion) {
    input.value = value
    for (const type of ['input', 'change']) input.dispatchEvent(new Event(type, { bubbles: true }))
    close()
  }
}

function suggestionRow({ value, detail = '' }: Suggestion): HTMLElement {
  return h(
    'div',
    { className: 'row', title: `${value} ${detail}`.trim() },
    h('span', { className: 'row-text' }, value),
    h('span', { className: 'row-detail' }, detail),
  )
}
