import './suggestion-field.css'
import { createCleanup } from '@tarn-forge/common/cleanup'
import { h } from '../dom/h'
import { listen } from '../dom/listen'
import { watchMenu } from './context-menu'
import type { Field } from './fields'
import { createOptionList } from './option-list'
import { rowLabel } from './row-label'

export interface Suggestion {
  value: string
  /** The name in a longer value, such as that of the method in a signature. */
  name?: string
  detail?: string
  /** The type of the element that it names. Elements of different types can have the same name. */
  type?: string | null
}

export interface Suggestions {
  /** Replaces the suggestions; an open list is updated. */
  set(suggestions: readonly Suggestion[]): void
  /** Returns what the suggestions are for: the whole text, or the entry of a list that contains the caret. */
  entry(): Entry
  /** Returns the suggestion that the user has taken, while the field has its text. */
  taken(): Suggestion | undefined
}

interface Entry {
  text: string
  /** The character in front of the entry; "" for the first one. */
  separator: string
}

/** Only this many matches get a row, which keeps typing fast with any number of suggestions. */
const MAX_ROWS = 50
const LIST_GAP_PX = 3
/** Fits most names, also below a narrow input. */
const MIN_WIDTH_PX = 320

/**
 * Adds a suggestion list to a text field. It opens on typing, a click or Arrow Down. Free text is always accepted:
 * Enter and Tab take a suggestion only after the user has moved to it. Taking one raises "input" and "change". In a
 * field for a list, `separators` has the characters that end an entry.
 */
export function addSuggestions(
  { element, control: input }: Pick<Field<HTMLInputElement>, 'element' | 'control'>,
  separators = '',
): Suggestions {
  const list = createOptionList(input, `${input.id}-suggestions`, accept)
  let entries: { suggestion: Suggestion; name: string; searchText: string }[] = []
  /** The user has opened the list. This stays true while nothing matches, so that late suggestions appear. */
  let isRequested = false
  /** The user has pressed an arrow key since the last change of the text, perhaps before anything was suggested. */
  let isChoosing = false
  let taken: Suggestion | undefined
  /** Set while the list is visible. */
  let removeListeners: (() => void) | undefined

  list.element.className = 'suggestion-list raised'
  list.element.tabIndex = -1
  // The focus stays in the input when a row or the scroll bar is pressed.
  list.element.onmousedown = (event) => event.preventDefault()
  element.append(list.element)
  hide()

  input.addEventListener('input', () => {
    isChoosing = false
    if (input.value !== taken?.value) taken = undefined
    open()
  })
  input.addEventListener('click', open)
  input.addEventListener('blur', close)
  // Captured, so that the field's own handler sees whether Enter has taken a suggestion.
  input.addEventListener('keydown', handleKey, { capture: true })

  return {
    set(suggestions) {
      entries = suggestions.map((suggestion) => {
        const { value, name = value } = suggestion
        return { suggestion, name: name.toLowerCase(), searchText: value.toLowerCase() }
      })
      if (isRequested) open()
    },
    entry() {
      const [start, end] = entryRange()
      return { text: input.value.slice(start, end).trim(), separator: input.value.charAt(start - 1) }
    },
    taken: () => taken,
  }

  function entryRange(): [start: number, end: number] {
    const { value, selectionStart } = input
    const isInside = (index: number) =>
      index >= 0 && index < value.length && !separators.includes(value.charAt(index))
    let start = selectionStart ?? value.length
    let end = start
    while (isInside(start - 1)) start--
    while (isInside(end)) end++
    return [start, end]
  }

  function handleKey(event: KeyboardEvent) {
    if (event.isComposing) return
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      event.preventDefault()
      if (list.element.hidden) open()
      isChoosing = true
      list.move(event.key === 'ArrowDown' ? 1 : -1)
    } else if (event.key === 'Enter') {
      if (list.acceptActive()) event.preventDefault()
      close()
    } else if (event.key === 'Tab') list.acceptActive()
    // Only while the list is hidden. Late suggestions must not open it after this.
    else if (event.key === 'Escape') close()
  }

  function open() {
    if (document.activeElement !== input) return
    isRequested = true
    const text = input.value.slice(...entryRange()).trim()
    const matches = findMatches(text.toLowerCase())
    // A list that has only what has been typed would just cover the next field.
    if (matches.length < 2 && matches.every(({ value }) => value === text)) return hide()
    const rows = matches.slice(0, MAX_ROWS).map((item) => ({ element: suggestionRow(item), item }))
    const overflow = matches.length - rows.length
    const note = h('p', { className: 'empty-message' }, `${overflow} more — keep typing`)
    const chosen = list.activeItem()
    list.show(overflow > 0 ? [...rows, { element: note }] : rows, { activateFirst: false })
    const chosenRow = rows.findIndex(({ item }) => item.value === chosen?.value && item.type === chosen.type)
    if (isChoosing) list.activate(Math.max(0, chosenRow))
    list.element.hidden = false
    list.element.scrollTop = 0
    input.ariaExpanded = 'true'
    place()
    removeListeners ??= addListeners()
  }

  function close() {
    isRequested = isChoosing = false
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

  /** The name that equals the query comes first, then the names that start with it, then those that contain it. */
  function findMatches(query: string): Suggestion[] {
    const equal: Suggestion[] = []
    const starting: Suggestion[] = []
    const containing: Suggestion[] = []
    const others: Suggestion[] = []
    for (const { suggestion, name, searchText } of entries) {
      if (!searchText.includes(query)) continue
      const position = name.indexOf(query)
      const group = name === query ? equal : position === 0 ? starting : position > 0 ? containing : others
      group.push(suggestion)
    }
    return [...equal, ...starting, ...containing, ...others]
  }

  /**
   * Places the list below the input, or above it when it does not fit below and there is more room above. It never covers
   * the buttons of a dialog, where a click on Cancel would take a suggestion.
   */
  function place() {
    const { left, top, bottom, width: inputWidth } = input.getBoundingClientRect()
    const { style } = list.element
    const width = Math.max(inputWidth, MIN_WIDTH_PX)
    style.left = `${Math.max(0, Math.min(left, window.innerWidth - width))}px`
    style.width = `${width}px`
    style.maxHeight = ''
    const footer = input.closest('.dialog')?.querySelector('.dialog-buttons')
    const roomBelow = (footer?.getBoundingClientRect().top ?? window.innerHeight) - bottom - LIST_GAP_PX
    const roomAbove = top - LIST_GAP_PX
    const isAbove = list.element.offsetHeight > roomBelow && roomAbove > roomBelow
    const height = Math.min(list.element.offsetHeight, isAbove ? roomAbove : roomBelow)
    style.maxHeight = `${height}px`
    style.top = `${isAbove ? roomAbove - height : bottom + LIST_GAP_PX}px`
  }

  function accept(suggestion: Suggestion) {
    const { value } = suggestion
    const [start, end] = entryRange()
    const space = separators && input.value.charAt(start - 1) === ',' ? ' ' : ''
    input.setRangeText(space + value, start, end, 'end')
    taken = suggestion
    for (const type of ['input', 'change']) input.dispatchEvent(new Event(type, { bubbles: true }))
    close()
  }
}

function suggestionRow({ value, detail = '' }: Suggestion): HTMLElement {
  return h(
    'div',
    { className: 'row', title: `${value} ${detail}`.trim() },
    rowLabel(value),
    h('span', { className: 'row-detail' }, detail),
  )
}
