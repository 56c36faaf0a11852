import './aot-explorer.css'
import { createDebounce } from '@tarn-forge/common/debounce'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import type { IndexElementRow, MetadataSearchHit, ModelTypeCount } from '@tarn-forge/metadata-index/rows'
import type { IndexSummary, MetadataSearchReply } from '../../host/aot/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { listen } from '../dom/listen'
import { onPageEvent } from '../dom/page-events'
import { fileBaseName } from '../editor/file-uri'
import { reportOpenFailure } from '../toast/report-open-failure'
import { createTree, messageNode, type TreeNode } from '../widgets/tree'
import { eventsNode, isEventCapableType } from './element-events'
import { elementLabel } from './element-label'
import { createElementMenus } from './element-menu'
import { filterValue } from './filter-value'
import { searchHitLabel } from './search-hit-label'
import { suggestedQueries } from './suggested-queries'
import { typeLabel } from './type-label'
import { createWorkspaceTree } from './workspace-tree'

interface ExplorerHost {
  /** Opens a file by its path relative to the metadata root. */
  openAtLine(relPath: string, line?: number, takesFocus?: boolean): Promise<unknown>
  /** Opens an element that has just been created. */
  openNewElement(relPath: string, isBehind?: boolean): Promise<unknown>
  /** Opens a file by its path relative to the workspace folder. */
  openWorkspaceFile(relPath: string, takesFocus?: boolean): Promise<unknown>
}

const EXPLORER_ELEMENT_LIMIT = 1000
const EXPLORER_SEARCH_LIMIT = 500
const EXPLORER_SEARCH_DEBOUNCE_MS = 250
/** The query is sent this long before the debounce ends, so that its results are ready by then. */
const PREFETCH_MS = 100
/** A save triggers both "aot:indexed" and "xpp:aot-reload"; the debounce merges them into one reload. */
const RELOAD_DEBOUNCE_MS = 100
/** The host scans the metadata at startup, so focusing the window doesn't rescan during this time. */
const FIRST_RESCAN_MS = 30_000
/** Throttles rescans, which find what the host's file watcher has missed. */
const RESCAN_PAUSE_MS = 5_000

/**
 * The AOT explorer: indexed metadata by model and type, or the results of the search field. While a
 * workspace folder without projects is open, the tree shows that folder's files instead.
 */
export function createAotExplorer(host: ExplorerHost) {
  const tree = createTree('AOT')
  tree.element.id = 'aot-tree'
  const menus = createElementMenus(open)
  const latestSearch = createLatest()
  const latestSummary = createLatest()
  let summary: IndexSummary | undefined
  /** Why the index is missing or out of date. */
  let failure: string | undefined
  const prefetchDebounce = createDebounce(prefetch, EXPLORER_SEARCH_DEBOUNCE_MS - PREFETCH_MS)
  const renderDebounce = createDebounce(render, PREFETCH_MS)
  const reloadDebounce = createDebounce(reload, RELOAD_DEBOUNCE_MS)
  /** The query whose results the tree shows; "" for the models. */
  let shownQuery = ''
  let prefetched: { query: string; reply: Promise<MetadataSearchReply> } | undefined
  /** The earliest `performance.now()` at which focusing the window triggers a rescan. */
  let nextRescanAt = FIRST_RESCAN_MS

  const searchInput = h('input', {
    id: 'aot-search',
    type: 'search',
    placeholder: 'Search AOT (name: type: …)',
    ariaLabel: 'Search AOT',
    title: 'Search AOT (name: type: model: property: code:)',
    spellcheck: false,
    autocomplete: 'off',
    oninput() {
      renderDebounce.cancel()
      prefetchDebounce.schedule()
    },
    onkeydown(event) {
      if (event.isComposing) return
      if (event.key === 'ArrowDown') goToTree()
      else if (event.key === 'Enter') void goToFirstHit()
      else return
      event.preventDefault()
    },
  })
  const workspaceTree = createWorkspaceTree({
    tree,
    openFile: (relPath, takesFocus) =>
      reportOpenFailure(fileBaseName(relPath), host.openWorkspaceFile(relPath, takesFocus)),
    onOwnerChanged: () => {
      searchInput.value = ''
      void render()
    },
  })

  bridge.aot.onIndexed(handleIndexChange)
  bridge.context.onChanged((_context, isOtherRoot) => {
    if (!isOtherRoot) return
    // The new index takes a while, and the menus of the old rows would act on elements of the new folder.
    latestSummary.cancel()
    summary = failure = prefetched = undefined
    searchInput.value = ''
    void render()
  })
  onPageEvent('xpp:aot-reload', handleIndexChange)
  onPageEvent('xpp:open-file', (file) => {
    if (file?.isNew)
      reportOpenFailure(fileBaseName(file.relPath), host.openNewElement(file.relPath, file.isBehind))
    else if (file?.relPath) open(file.relPath, undefined, file.takesFocus)
  })
  onPageEvent('xpp:aot-reveal-element', (element) => element?.name && void reveal(element))
  listen(window, 'focus', refreshOnFocus)
  void render()
  void reload()

  return {
    element: h(
      'div',
      { id: 'aot-sidebar' },
      h('div', { className: 'view-title' }, 'AOT Explorer'),
      searchInput,
      tree.element,
    ),
    /** Focuses the search field and selects its text, so that typing replaces the last query. */
    focus() {
      if (searchInput.hidden) return tree.focus()
      searchInput.focus()
      searchInput.select()
    },
  }

  function open(relPath: string, line?: number, takesFocus?: boolean) {
    reportOpenFailure(fileBaseName(relPath), host.openAtLine(relPath, line, takesFocus))
  }

  function handleIndexChange() {
    // Results fetched before the index changed are stale.
    prefetched = undefined
    // Don't delay the first tree.
    if (summary) reloadDebounce.schedule()
    else void reload()
  }

  async function goToFirstHit() {
    const query = searchInput.value
    await render()
    if (isStillSearching(query)) firstHit()?.focus()
  }

  function goToTree() {
    const go = () => (firstHit() ?? tree).focus()
    const query = searchInput.value
    // Without waiting if possible, since the next key may follow at once.
    if (query.trim() === shownQuery) go()
    else void render().then(() => isStillSearching(query) && go())
  }

  /** Whether the user has neither typed on nor gone elsewhere. */
  function isStillSearching(query: string) {
    return document.activeElement === searchInput && searchInput.value === query
  }

  /** Reloads the index summary. `rescanError` is shown above the tree if the last rescan failed. */
  async function reload(rescanError?: string) {
    reloadDebounce.cancel()
    const isCurrent = latestSummary.begin()
    const reply: IndexSummary = await bridge.aot
      .summary()
      .catch((error) => ({ ready: false, root: '', modelTypes: [], error: messageOf(error) }))
    if (!isCurrent() || !(reply.ready || reply.error)) return
    summary = reply.ready ? reply : undefined
    failure = reply.error ? `${reply.ready ? 'index incomplete' : 'no index'}: ${reply.error}` : rescanError
    await render()
  }

  /** Picks up changes that other programs made while the window was in the background. */
  async function refreshOnFocus() {
    if (workspaceTree.ownsTree()) void render()
    if (performance.now() < nextRescanAt) return
    nextRescanAt = Number.POSITIVE_INFINITY
    await rescan()
    nextRescanAt = performance.now() + RESCAN_PAUSE_MS
  }

  async function rescan() {
    const rescanError = await bridge.aot.reindex().then(() => undefined, messageOf)
    if (rescanError !== failure) await reload(rescanError)
  }

  async function render() {
    prefetchDebounce.cancel()
    renderDebounce.cancel()
    const query = searchInput.value.trim()
    const isFolderShown = workspaceTree.ownsTree() && query === ''
    searchInput.hidden = isFolderShown
    if (query) return search(query)
    latestSearch.cancel()
    shownQuery = ''
    if (isFolderShown) workspaceTree.show()
    else tree.show(`aot ${summary?.root}`, failure ? failureNodes(failure) : modelNodes(), true)
  }

  function failureNodes(reason: string): TreeNode[] {
    const tryAgain = () => {
      failure = undefined
      void render()
      void rescan()
    }
    return [
      messageNode(reason),
      { key: 'again', label: 'Try again', activate: tryAgain },
      ...(summary ? modelNodes() : []),
    ]
  }

  function modelNodes(): TreeNode[] {
    if (!summary) return [messageNode('indexing...')]
    const models = Map.groupBy(summary.modelTypes, ({ model }) => model)
    // A new model is shown before it has an element.
    const known = new Set([...models.keys()].map((name) => name.toLowerCase()))
    for (const { name } of summary.models ?? []) if (!known.has(name.toLowerCase())) models.set(name, [])
    if (models.size === 0) return [messageNode(`no metadata in ${summary.root}`)]
    return [...models].sort(byKey).map(([model, types]) => ({
      key: model,
      label: model || '(root)',
      children: () =>
        types.length > 0
          ? types.toSorted((a, b) => compare(a.type, b.type)).map(typeNode)
          : [messageNode('no elements yet')],
    }))
  }

  function typeNode({ model, type, count }: ModelTypeCount): TreeNode {
    return {
      key: type,
      label: `${type} (${count})`,
      openMenu: (x, y) => menus.showTypeMenu(model, type, x, y),
      async children() {
        const { elements } = await bridge.aot.elements({ model, type, limit: EXPLORER_ELEMENT_LIMIT })
        const nodes = elements.map(elementNode)
        const rest = count - nodes.length
        return rest > 0 ? [...nodes, messageNode(`… ${rest} more (use search)`)] : nodes
      },
    }
  }

  function elementNode(element: IndexElementRow): TreeNode {
    const { type, file_path } = element
    return {
      key: file_path,
      label: elementLabel(element),
      tooltip: file_path,
      open: (takesFocus) => open(file_path, undefined, takesFocus),
      openMenu: (x, y) => void menus.showElementMenu(element, x, y),
      ...(isEventCapableType(type) && {
        isListItem: true,
        chevronTooltip: 'Show events',
        children: () => [eventsNode(element, open)],
      }),
    }
  }

  function prefetch() {
    const query = searchInput.value.trim()
    prefetched = query ? { query, reply: queryIndex(query) } : undefined
    renderDebounce.schedule()
  }

  function queryIndex(query: string): Promise<MetadataSearchReply> {
    return bridge.aot
      .searchQuery(query, EXPLORER_SEARCH_LIMIT)
      .catch((error) => ({ hits: [], partial: false, error: messageOf(error) }))
  }

  async function search(query: string) {
    const isCurrent = latestSearch.begin()
    const pending = prefetched
    prefetched = undefined
    const reply = await (pending?.query === query ? pending.reply : queryIndex(query))
    if (!isCurrent()) return
    shownQuery = query
    const { hits, partial, error } = reply
    const groups = Map.groupBy(hits, ({ element }) => `${element.model} / ${element.type}`)
    tree.show(`search ${query}`, [
      ...(partial ? [messageNode('source index still building — results may be partial')] : []),
      ...(error ? [messageNode(`search unavailable: ${error}`)] : []),
      ...(hits.length === 0 ? [messageNode('no matches'), ...suggestionNodes(query)] : []),
      // In the order of their best hits.
      ...[...groups].map(([label, found]) => ({
        key: label,
        label: `${label} (${found.length})`,
        rowClass: 'aot-hit-group',
        startsOpen: true,
        children: () => found.map(hitNode),
      })),
      ...(hits.length >= EXPLORER_SEARCH_LIMIT
        ? [
            messageNode(
              `showing first ${EXPLORER_SEARCH_LIMIT} matches — refine with name: type: model: property: code:`,
            ),
          ]
        : []),
    ])
  }

  function suggestionNodes(text: string): TreeNode[] {
    return suggestedQueries(text).map(({ label, query }) => ({
      ...messageNode(label),
      activate() {
        searchInput.value = query
        void render()
      },
    }))
  }

  function hitNode(hit: MetadataSearchHit): TreeNode {
    const [label, snippet] = searchHitLabel(hit)
    const { element, subelement } = hit
    const { icon, word } = typeLabel(subelement?.type ?? element.type)
    return {
      // The hit of a whole element offers what its row in the tree does.
      ...(!subelement && elementNode({ ...element, file_path: hit.filePath })),
      key: `${hit.filePath} ${hit.line} ${label}${snippet}`,
      label,
      icon,
      detail: `${subelement ? word : ''}${snippet}`,
      tooltip: `${label}${snippet}\n${hit.aotPath}`,
      rowClass: 'aot-hit',
      open: (takesFocus) => open(hit.filePath, hit.line, takesFocus),
    }
  }

  async function reveal({ name, axType, model }: { name: string; axType?: string; model?: string }) {
    const filters = [
      ['name', name],
      ['type', axType],
      ['model', model],
    ]
    searchInput.value = filters
      .filter(([, value]) => value)
      .map(([filter, value]) => `${filter}:${filterValue(value!)}`)
      .join(' ')
    await render()
    tree.element.querySelector('.aot-reveal-hit')?.classList.remove('aot-reveal-hit')
    firstHit()?.classList.add('aot-reveal-hit')
    firstHit()?.scrollIntoView({ block: 'center' })
  }

  function firstHit() {
    return tree.element.querySelector<HTMLElement>('.aot-hit')
  }
}

/** Compares by UTF-16 code unit, independent of the locale. */
const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)
const byKey = ([a]: [string, unknown], [b]: [string, unknown]) => compare(a, b)
