import './outline-view.css'
import { createCleanup } from '@tarn-forge/common/cleanup'
import { createLatest } from '@tarn-forge/common/latest'
import { h } from '../dom/h'
import { collapsibleSection } from '../widgets/collapsible-section'
import { addRowKeys, keepRowFocus } from '../widgets/row-keys'
import {
  type CodeEditor,
  isXppCodeModel,
  onServerConnected,
  requestSymbols,
  revealSymbol,
} from './symbol-source'
import { type DocumentSymbol, flattenSymbols } from './symbols'

/** Typing must not send a request per letter. */
const REFRESH_DELAY_MS = 500

/** By the protocol's symbol kinds; the others speak for themselves. */
const KIND_LABELS: Record<number, string> = {
  5: 'class',
  6: 'method',
  7: 'property',
  8: 'field',
  12: 'function',
  13: 'variable',
}

/** The symbols of the document in the editor that it follows. */
export function createOutlineView() {
  const list = h('div', { className: 'outline-list' })
  const latest = createLatest()
  let editor: CodeEditor | undefined
  let following = createCleanup()
  let pending = 0
  addRowKeys(list)
  onServerConnected(schedule)

  return {
    element: collapsibleSection('outline-panel', 'OUTLINE', list),

    retarget(next: CodeEditor) {
      following.dispose()
      following = createCleanup()
      editor = next
      const subscriptions = [next.onDidChangeModel(refresh), next.onDidChangeModelContent(schedule)]
      following.add(() => {
        for (const subscription of subscriptions) subscription.dispose()
      })
      void refresh()
    },
  }

  function schedule() {
    clearTimeout(pending)
    pending = window.setTimeout(refresh, REFRESH_DELAY_MS)
  }

  async function refresh() {
    clearTimeout(pending)
    const isCurrent = latest.begin()
    const model = editor?.getModel()
    if (!model || model.uri.scheme === 'inmemory' || !isXppCodeModel(model)) {
      showMessage('Open an X++ file')
      return
    }
    const symbols = await requestSymbols(model).catch(() => null)
    if (!isCurrent()) return
    if (!symbols) showMessage('Symbols unavailable')
    else if (symbols.length === 0) showMessage('No symbols')
    else keepRowFocus(list, () => list.replaceChildren(...flattenSymbols(symbols).map(buildRow)))
  }

  function showMessage(text: string) {
    keepRowFocus(list, () => list.replaceChildren(h('p', { className: 'empty-message' }, text)))
  }

  function buildRow({ symbol, depth }: { symbol: DocumentSymbol; depth: number }) {
    const name = symbol.name || '(anonymous)'
    const row = h(
      'button',
      {
        type: 'button',
        className: 'row',
        tabIndex: -1,
        title: name,
        onclick: () => editor && revealSymbol(editor, symbol),
      },
      h('span', { className: 'row-text' }, name),
      h('span', { className: 'outline-kind' }, KIND_LABELS[symbol.kind] ?? ''),
    )
    row.style.setProperty('--depth', String(depth))
    return row
  }
}
