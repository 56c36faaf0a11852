/*
 * Fills a panel with a row for each symbol of the target editor's document, or with a message when
 * there are none to show. A new document refreshes it at once; typing and a server connection do
 * so after a delay. A reply is shown only if no newer refresh has begun. Rows find their symbol
 * through the shared array of shown entries when activated, which lets them outlive a reply that
 * merely moved the symbols.
 */
import './outline-view.css'
import { createDebounce } from '@tarn-forge/common/debounce'
import { createLatest } from '@tarn-forge/common/latest'
import { h } from '../dom/h'
import type { CodeEditor } from '../editor/editor-types'
import { createSubscriptions } from '../editor/subscriptions'
import type { LanguageDocuments } from '../language/language-documents'
import { collapsibleSection } from '../widgets/collapsible-section'
import { opensDocument } from '../widgets/open-row'
import { rowGroups } from '../widgets/row-groups'
import { addRowKeys, keepRowFocus } from '../widgets/row-keys'
import { rowLabel } from '../widgets/row-label'
import { isXppCodeModel, onServerConnected, requestSymbols, revealSymbol } from './symbol-source'
import { flattenSymbols } from './symbols'

/** Debounces the symbol request while the user types. */
const REFRESH_DELAY_MS = 500

/** Labels by protocol symbol kind. Other kinds get no label. */
const KIND_LABELS: Record<number, string> = {
  5: 'class',
  6: 'method',
  7: 'property',
  8: 'field',
  12: 'function',
  13: 'variable',
}

type OutlineEntry = ReturnType<typeof flattenSymbols>[number]

/**
 * Leaves out line numbers, so that a moved symbol compares equal: a top-level class First gives '0
 * 5 First' on any line.
 */
const textOf = (entries: OutlineEntry[]) =>
  entries.map(({ symbol: { name, kind }, depth }) => `${depth} ${kind} ${name}`).join('\n')

/** Lists the symbols of the document in the target editor. */
export function createOutlineView(documents: Pick<LanguageDocuments, 'request'>) {
  const list = h('div', { className: 'outline-list' })
  const latest = createLatest()
  const replaceSubscriptions = createSubscriptions()
  let editor: CodeEditor | undefined
  const debounce = createDebounce(refresh, REFRESH_DELAY_MS)
  /** The entries behind the rows, in display order. */
  let shown: OutlineEntry[] = []
  addRowKeys(list)
  onServerConnected(debounce.schedule)

  return {
    element: collapsibleSection('outline-panel', 'OUTLINE', list),

    retarget(next: CodeEditor) {
      editor = next
      replaceSubscriptions(next.onDidChangeModel(refresh), next.onDidChangeModelContent(debounce.schedule))
      void refresh()
    },
  }

  async function refresh() {
    // This run reads the current text, so a pending one would only repeat the request.
    debounce.cancel()
    const isCurrent = latest.begin()
    const model = editor?.getModel()
    if (!model || model.uri.scheme === 'inmemory' || !isXppCodeModel(model)) {
      showMessage('Open an X++ file')
      return
    }
    const symbols = await requestSymbols(documents, model).catch(() => null)
    // Comes before the branches, since a late failure would also replace the newer document's
    // rows.
    if (!isCurrent()) return
    if (!symbols) showMessage('Symbols unavailable')
    else if (symbols.length === 0) showMessage('No symbols')
    else showEntries(flattenSymbols(symbols))
  }

  function showMessage(text: string) {
    // Without this, the same symbols arriving after a message would compare equal and leave the
    // message standing.
    shown = []
    keepRowFocus(list, () => list.replaceChildren(h('p', { className: 'empty-message' }, text)))
  }

  /** Most edits only move symbols, so the rows are rebuilt only if a name, kind or depth changed. */
  function showEntries(entries: OutlineEntry[]) {
    const isSame = textOf(entries) === textOf(shown)
    // Needed for kept rows too, as their clicks read the new positions from here.
    shown = entries
    if (!isSame) keepRowFocus(list, () => list.replaceChildren(...rowGroups(entries, buildRow)))
  }

  function buildRow({ symbol, depth }: OutlineEntry, index: number) {
    const name = symbol.name || '(anonymous)'
    const row = h(
      'button',
      { type: 'button', className: 'row', tabIndex: -1, title: name },
      rowLabel(name),
      h('span', { className: 'outline-kind' }, KIND_LABELS[symbol.kind] ?? ''),
    )
    row.style.setProperty('--depth', String(depth))
    return opensDocument(row, (takesFocus) => {
      // Looks the entry up at the time of the click; the symbol passed to buildRow may have moved
      // since.
      if (editor) revealSymbol(editor, shown[index]!.symbol, takesFocus)
    })
  }
}
