import './search-view.css'
import { createDebounce } from '@tarn-forge/common/debounce'
import { createLatest } from '@tarn-forge/common/latest'
import type { MetadataSearchHit } from '@tarn-forge/metadata-index/rows'
import type { MetadataSearchReply } from '../../host/aot/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { searchHitLabelParts } from '../explorer/search-hit-label'
import { reportOpenFailure } from '../toast/report-open-failure'
import { createOptionList } from '../widgets/option-list'

const SEARCH_VIEW_LIMIT = 30
const SEARCH_VIEW_DEBOUNCE_MS = 200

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
  openAtLine(relPath: string, line?: number): Promise<unknown>
}

/** The side bar's search over all metadata: by name, type, model, property and code. */
export function createSearchView({ openAtLine }: SearchViewHost) {
  const latest = createLatest()
  const debounce = createDebounce(search, SEARCH_VIEW_DEBOUNCE_MS)
  /** Whether the listed results belong to the current text of the field. */
  let areResultsCurrent = true
  let areResultsPartial = false

  const input = h('input', {
    id: 'search-view-input',
    type: 'search',
    placeholder: 'Search metadata (name: type: model: property: code:)…',
    spellcheck: false,
    autocomplete: 'off',
    ariaLabel: 'Search metadata',
    oninput: update,
    onkeydown: handleKey,
  })
  const results = createOptionList<MetadataSearchHit>(
    input,
    'search-view-results',
    ({ element, filePath, line }) => reportOpenFailure(element.name, openAtLine(filePath, line)),
  )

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

  // Search again when another metadata root has been indexed, and as an incomplete index grows.
  bridge.aot.onIndexed((notice) => {
    if (!('background' in notice) || areResultsPartial) update()
  })

  return {
    element: h(
      'div',
      { id: 'search-view' },
      h('div', { className: 'view-title' }, 'Search'),
      h('div', { className: 'search-view-field' }, input, helpToggle),
      help,
      results.element,
    ),
    /** Focuses the search field and selects its text, so that typing replaces the last query. */
    focus() {
      input.focus()
      input.select()
    },
  }

  function update() {
    debounce.cancel()
    latest.cancel()
    areResultsCurrent = input.value.trim() === ''
    if (areResultsCurrent) results.show([])
    else debounce.schedule()
  }

  async function search() {
    debounce.cancel()
    const isCurrent = latest.begin()
    const reply = await bridge.aot.searchQuery(input.value.trim(), SEARCH_VIEW_LIMIT).catch(() => null)
    if (!isCurrent()) return
    areResultsCurrent = true
    areResultsPartial = reply?.partial ?? false
    results.show(reply ? resultRows(reply) : [messageRow('index unavailable')])
  }

  function handleKey(event: KeyboardEvent) {
    if (event.key === 'ArrowDown') results.move(1)
    else if (event.key === 'ArrowUp') results.move(-1)
    else if (event.key !== 'Enter' || event.isComposing) return
    // Enter must not open a result of the previous query.
    else if (areResultsCurrent) results.acceptActive()
    else void search()
    event.preventDefault()
  }
}

function resultRows({ hits, partial, error }: MetadataSearchReply) {
  const shown = hits.slice(0, SEARCH_VIEW_LIMIT)
  return [
    ...(partial ? [messageRow('index still building — results may be partial')] : []),
    ...(error ? [messageRow(`search unavailable: ${error}`)] : []),
    ...Object.entries(SECTIONS).flatMap(([via, label]) => {
      const found = shown.filter((hit) => hit.via === via)
      if (found.length === 0) return []
      const title = h('div', { className: 'search-view-section' }, `${label} (${found.length})`)
      return [{ element: title }, ...found.map(hitRow)]
    }),
    ...(hits.length === 0 && !error ? [messageRow('No results')] : []),
  ]
}

function hitRow(hit: MetadataSearchHit) {
  const [name, snippet] = searchHitLabelParts(hit)
  const element = h(
    'div',
    { className: 'row search-view-hit', title: `${name}${snippet}\n${hit.aotPath}` },
    h(
      'span',
      { className: 'row-text search-view-label' },
      name,
      h('span', { className: 'search-view-snippet' }, snippet),
    ),
    h('span', { className: 'row-detail search-view-detail' }, h('bdi', {}, parentPath(hit))),
  )
  return { element, item: hit }
}

/** The AOT path without the names that the label shows: truncated at its start, it would only repeat them. */
const parentPath = ({ element }: MetadataSearchHit) => `${element.model}/${element.type}`

const messageRow = (text: string) => ({ element: h('div', { className: 'empty-message' }, text) })
