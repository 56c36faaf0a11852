/*
 * Turns the text of a field into a query to the metadata index and lists the reply in sections,
 * with a menu and events for whole elements. Typing goes through update(), which waits for a pause
 * before search(); Enter and suggestions call search() directly, and index changes arrive through
 * refresh() or update(). A reply is used only if no later search or cancellation has overtaken it.
 * `areResultsCurrent` ties the list to the text, so that Enter either opens the active row or
 * searches first. The field and a scrolling list share one key handler.
 */
import './search-view.css'
import { createDebounce } from '@tarn-forge/common/debounce'
import { createLatest } from '@tarn-forge/common/latest'
import type { IndexElementRow, MetadataSearchHit } from '@tarn-forge/metadata-index/rows'
import type { MetadataSearchReply } from '../../host/aot/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { fileBaseName } from '../editor/file-uri'
import { eventsNode, isEventCapableType } from '../explorer/element-events'
import { createElementMenus } from '../explorer/element-menu'
import { searchHitLabel, searchHitType } from '../explorer/search-hit-label'
import { suggestedQueries } from '../explorer/suggested-queries'
import { reportOpenFailure } from '../toast/report-open-failure'
import { createIcon } from '../widgets/icon'
import { createOptionList } from '../widgets/option-list'
import { rowLabel } from '../widgets/row-label'
import { createTree, type Tree } from '../widgets/tree'

/**
 * The index is asked for one hit more, which is how the view learns that there are others: 31 hits
 * give 30 rows, a "+" in the headings and the MORE_HITS message.
 */
const SEARCH_VIEW_LIMIT = 30
const SEARCH_VIEW_DEBOUNCE_MS = 200

const MORE_HITS = `Only the first ${SEARCH_VIEW_LIMIT} matches are shown. Type more of the name, or add type: or model:.`
/**
 * The keys are the values of a hit's `via`, and their order is the order of the sections. A hit
 * with another `via` would get no row.
 */
const SECTIONS = { element: 'Elements', property: 'Properties', code: 'Code' }

const FILTER_SYNTAX = [
  'name:value — element/subelement name (default; comma = OR)',
  'type:table,method — (root types OR…) AND (subtypes OR…)',
  'model:"Application Suite" — model or display name',
  'property:name=value — comma = AND; name= matches empty',
  'code:"return null" — quoted source phrase',
]

interface SearchViewHost {
  /** Opens a file by its path relative to the metadata root. */
  openAtLine(relPath: string, line?: number, takesFocus?: boolean): Promise<unknown>
}

/** The side bar's search over all metadata: by name, type, model, property and code. */
export function createSearchView({ openAtLine }: SearchViewHost) {
  const latest = createLatest()
  const debounce = createDebounce(search, SEARCH_VIEW_DEBOUNCE_MS)
  /** Whether the listed results belong to the current text of the field. */
  let areResultsCurrent = true
  /** The listed results as JSON; "" if none are listed. */
  let shownReply = ''
  /** Whether the index has changed while the view was hidden. */
  let isOutdated = false
  // Has a timer of its own, so that the cancelling in update() and search() doesn't drop a refresh
  // after an index change.
  const refreshSoon = createDebounce(refresh, SEARCH_VIEW_DEBOUNCE_MS).schedule

  const input = h('input', {
    id: 'search-view-input',
    type: 'search',
    placeholder: 'Search metadata (name: …)',
    title: 'Search metadata (name: type: model: property: code:)',
    spellcheck: false,
    autocomplete: 'off',
    ariaLabel: 'Search metadata',
    oninput: update,
    onkeydown: handleKey,
  })
  const results = createOptionList<() => void>(input, 'search-view-results', (choose) => {
    // The field keeps the focus, also after Enter, so that the next query doesn't end up in the opened file.
    input.focus()
    choose()
  })
  // A list that scrolls is a Tab stop. Its rows can contain trees, which have keys of their own.
  results.element.addEventListener('keydown', (event) => {
    // Keys pressed in a tree bubble up to here with another target and are left to the tree.
    if (event.target === results.element) handleKey(event)
  })
  const menus = createElementMenus((relPath) => open(relPath))

  const help = h(
    'ul',
    { id: 'search-view-help', hidden: true },
    ...FILTER_SYNTAX.map((line) => h('li', {}, line)),
  )
  const helpToggle = h('button', {
    type: 'button',
    className: 'icon-button',
    textContent: '?',
    title: 'Filter syntax',
    ariaExpanded: 'false',
    onclick() {
      help.hidden = !help.hidden
      helpToggle.ariaExpanded = String(!help.hidden)
    },
  })
  helpToggle.setAttribute('aria-controls', help.id)

  bridge.context.onChanged((_context, isOtherRoot) => {
    if (!isOtherRoot) return
    // A reply about the previous root may still be on its way and must not fill the list. Marking
    // the results as not current makes Enter search the new root.
    latest.cancel()
    areResultsCurrent = false
    show([])
  })
  // Other windows and programs change elements, too. A notice without `background` is about another metadata root.
  bridge.aot.onIndexed((notice) => ('background' in notice ? refreshSoon() : update()))

  const element = h(
    'div',
    { id: 'search-view' },
    h('div', { className: 'view-title' }, 'Search'),
    h('div', { className: 'search-view-field' }, input, helpToggle),
    help,
    results.element,
  )
  return {
    element,
    // Catches up on an index change that refresh() skipped while the view was hidden.
    onShow: () => isOutdated && refresh(),
    /** Focuses the search field and selects its text, so that typing replaces the last query. */
    focus() {
      input.focus()
      input.select()
    },
  }

  function update() {
    debounce.cancel()
    // Stopping the timer isn't enough: a search already sent for the old text could still fill the
    // list.
    latest.cancel()
    // Blank text needs no search. Its empty list counts as current at once.
    areResultsCurrent = input.value.trim() === ''
    if (areResultsCurrent) show([])
    else debounce.schedule()
  }

  /** Searches again, and keeps the list with its selection if nothing in it has changed. */
  function refresh() {
    isOutdated = !element.checkVisibility()
    // If the results aren't current, the text is still to be searched, and that search will see
    // the changed index anyway.
    if (!isOutdated && areResultsCurrent && input.value.trim() !== '') void search()
  }

  function show(rows: Parameters<typeof results.show>[0], reply = '') {
    // Every change of the list goes through here, so `shownReply` can't describe rows that are
    // gone. Clearing the list resets it, and the same reply is then drawn again.
    shownReply = reply
    results.show(rows)
  }

  function open(relPath: string, line?: number, takesFocus?: boolean) {
    reportOpenFailure(fileBaseName(relPath), openAtLine(relPath, line, takesFocus))
  }

  async function search() {
    // Enter or a suggestion can come before the timer fires, which would then send the same query
    // again.
    debounce.cancel()
    const isCurrent = latest.begin()
    const query = input.value.trim()
    // A failed call becomes null, which is shown as "index unavailable".
    const reply = await bridge.aot.searchQuery(query, SEARCH_VIEW_LIMIT + 1).catch(() => null)
    // Must come before any change of state, or an overtaken reply would mark the list as current
    // for newer text.
    if (!isCurrent()) return
    areResultsCurrent = true
    // The query is part of the comparison because the suggestions depend on it: two texts without
    // hits get equal replies but different rows.
    const json = JSON.stringify([query, reply])
    if (json !== shownReply) show(reply ? resultRows(query, reply) : [messageRow('index unavailable')], json)
  }

  function handleKey(event: KeyboardEvent) {
    const active = results.element.querySelector('.active')
    const isMenuKey = event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)
    // ArrowRight opens the events only from the end of the text, for "fuel" at position 4.
    // Elsewhere it falls through to the return below and moves the caret.
    const isAtEnd = input.selectionStart === input.value.length
    const toggle = active?.querySelector<HTMLElement>('.search-view-events-toggle')
    if (isMenuKey && active) openMenuOf(active)
    else if (event.key === 'ArrowRight' && isAtEnd && toggle) toggle.click()
    else if (event.key === 'ArrowDown') results.move(1)
    else if (event.key === 'ArrowUp') results.move(-1)
    else if (event.key !== 'Enter' || event.isComposing) return
    // Enter must not open a result of the previous query.
    else if (areResultsCurrent) results.acceptActive()
    else void search()
    // Reached only by the keys handled above; the others have returned and keep their usual
    // effect, such as typing.
    event.preventDefault()
  }

  function openMenuOf(row: Element) {
    const { left, bottom } = row.getBoundingClientRect()
    // Sends the row the event that a right click would, so the keyboard uses the same menu
    // handler. The menu opens at the row's lower left corner.
    row.dispatchEvent(new MouseEvent('contextmenu', { clientX: left, clientY: bottom, cancelable: true }))
  }

  function resultRows(query: string, { hits, partial, error }: MetadataSearchReply) {
    const shown = hits.slice(0, SEARCH_VIEW_LIMIT)
    const more = hits.length > shown.length ? '+' : ''
    return [
      ...(partial ? [messageRow('index still building — results may be partial')] : []),
      ...(error ? [messageRow(`search unavailable: ${error}`)] : []),
      ...Object.entries(SECTIONS).flatMap(([via, label]) => {
        // Counts only what is shown. The "+" goes on each heading, since the hits cut off may
        // belong to any section.
        const found = shown.filter((hit) => hit.via === via)
        if (found.length === 0) return []
        const title = h('div', { className: 'search-view-section' }, `${label} (${found.length}${more})`)
        // A heading has no `item`, so the arrow keys pass over it and Enter can't choose it.
        return [{ element: title }, ...found.map(hitRow)]
      }),
      ...(more ? [messageRow(MORE_HITS)] : []),
      ...(hits.length === 0 && !error ? [messageRow('No results'), ...suggestionRows(query)] : []),
    ]
  }

  function hitRow(hit: MetadataSearchHit) {
    const { element, subelement, filePath, line } = hit
    const [name, snippet] = searchHitLabel(hit)
    const { icon, detail } = searchHitType(hit)
    const row = h(
      'div',
      { className: 'row search-view-hit', title: `${name}${snippet}\n${hit.aotPath}` },
      createIcon(icon),
      rowLabel(name),
      ...(snippet ? [h('span', { className: 'search-view-snippet' }, snippet.replace(/^ — /, ''))] : []),
      h('span', { className: 'search-view-detail' }, detail),
    )
    // The menu and the events concern the whole element, so a hit inside one doesn't get them.
    if (!subelement) addElementFeatures(row, { ...element, file_path: filePath })
    const openHit = (takesFocus: boolean) => open(filePath, line, takesFocus)
    row.ondblclick = () => openHit(true)
    // Choosing a row leaves the focus in the search field, whereas a double click lets the opened
    // file take it.
    return { element: row, item: () => openHit(false) }
  }

  /** The menu and the events that the element has in the explorer's tree. */
  function addElementFeatures(row: HTMLElement, element: IndexElementRow) {
    row.oncontextmenu = (event) => {
      event.preventDefault()
      void menus.showElementMenu(element, event.clientX, event.clientY)
    }
    if (!isEventCapableType(element.type)) return
    let events: Tree | undefined
    const toggle = h('span', { className: 'search-view-events-toggle', title: 'Show events' }, '›')
    // A double click on the toggle would otherwise bubble to the row and open the file.
    toggle.ondblclick = (event) => event.stopPropagation()
    toggle.onclick = (event) => {
      event.stopPropagation()
      // The tree is built when first opened and then kept, so closing and reopening shows the same
      // one.
      if (!events) {
        events = createTree(`Events of ${element.name}`)
        events.show('', [{ ...eventsNode(element, open), startsOpen: true }])
      }
      // Whether the tree is in the document is the only record of its being open. It is a sibling
      // after the row, not a child, so the row's own handlers don't get its events.
      if (events.element.isConnected) events.element.remove()
      else row.after(events.element)
      row.classList.toggle('expanded', events.element.isConnected)
    }
    row.prepend(toggle)
  }

  function suggestionRows(text: string) {
    return suggestedQueries(text).map(({ label, query }) => ({
      element: h('div', { className: 'row search-view-code' }, label),
      item() {
        // Setting the value from code fires no "input" event, so the search has to be started
        // here.
        input.value = query
        void search()
      },
    }))
  }
}

const messageRow = (text: string) => ({ element: h('div', { className: 'empty-message' }, text) })
