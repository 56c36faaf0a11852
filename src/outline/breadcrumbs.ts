/*
 * Builds a breadcrumb bar that follows one editor at a time: the path is drawn at once, the symbol
 * at the cursor after a delay. A change of document or open folders redraws the bar without a
 * symbol and schedules a lookup, while a cursor move only schedules one. The lookup asks for the
 * document's symbols and redraws path and symbol together. A reply is dropped if a newer lookup, a
 * restart or disposal came in between.
 */
import './breadcrumbs.css'
import { createDebounce } from '@tarn-forge/common/debounce'
import { createLatest } from '@tarn-forge/common/latest'
import { h } from '../dom/h'
import type { CodeEditor } from '../editor/editor-types'
import { createSubscriptions } from '../editor/subscriptions'
import type { LanguageDocuments } from '../language/language-documents'
import { rowLabel } from '../widgets/row-label'
import { breadcrumbSegments } from './breadcrumb-segments'
import { isXppCodeModel, onServerConnected, requestSymbols, revealSymbol } from './symbol-source'
import { type DocumentSymbol, innermostSymbolAtLine } from './symbols'

/** Debounces the symbol lookup while the cursor moves. */
const LOOKUP_DELAY_MS = 300
/** How much of a folder's end remains in a narrow editor. */
const FOLDER_END_LENGTH = 4

/** The protocol's symbol kinds in order, starting at 1. */
const KIND_NAMES =
  'File Module Namespace Package Class Method Property Field Constructor Enum Interface Function Variable Constant String Number Boolean Array Object Key Null EnumMember Struct Event Operator TypeParameter'.split(
    ' ',
  )

export type Breadcrumbs = ReturnType<typeof createBreadcrumbs>

/** Shows the path of the editor's document and the symbol at the cursor. */
export function createBreadcrumbs(documents: Pick<LanguageDocuments, 'request'>) {
  const element = h('nav', { className: 'breadcrumbs', title: 'Breadcrumbs', ariaLabel: 'Breadcrumbs' })
  const latest = createLatest()
  const replaceSubscriptions = createSubscriptions()
  let editor: CodeEditor | undefined
  let openFolders: readonly string[] = []
  const { schedule, cancel } = createDebounce(lookUp, LOOKUP_DELAY_MS)
  // A lookup that failed while the server was down is repeated once it connects.
  const unsubscribe = onServerConnected(schedule)

  return {
    element,

    retarget(next: CodeEditor) {
      editor = next
      replaceSubscriptions(next.onDidChangeModel(restart), next.onDidChangeCursorPosition(schedule))
      restart()
    },

    setOpenFolders(folders: readonly string[]) {
      openFolders = folders
      restart()
    },

    dispose() {
      unsubscribe()
      replaceSubscriptions()
      cancel()
      latest.cancel()
    },
  }

  function restart() {
    // Invalidates a lookup still in flight, whose symbol could otherwise be drawn beside the new
    // document's path.
    latest.cancel()
    show()
    schedule()
  }

  async function lookUp() {
    const isCurrent = latest.begin()
    const model = editor?.getModel()
    const position = editor?.getPosition()
    if (!model || !position || !isXppCodeModel(model)) {
      show()
      return
    }
    // A failed request counts as no symbols, which leaves the path alone.
    const symbols = await requestSymbols(documents, model).catch(() => [])
    if (isCurrent()) show(innermostSymbolAtLine(symbols, position.lineNumber - 1))
  }

  function show(symbol?: DocumentSymbol) {
    const uri = editor?.getModel()?.uri
    const path = uri ? breadcrumbSegments(uri, openFolders) : []
    const crumbs = path.map((text, index) => {
      const label = rowLabel(text, '', index < path.length - 1 ? FOLDER_END_LENGTH : undefined)
      return h('span', { className: 'breadcrumb', title: uri!.toString() }, label)
    })
    // The last crumb stays outside the folder group, and is undefined when no document is open.
    const name = crumbs.pop()
    const folders = h('span', { className: 'breadcrumb-folders' }, ...crumbs)
    element.replaceChildren(...(name ? [folders, name] : []), ...(symbol ? [symbolCrumb(symbol)] : []))
  }

  function symbolCrumb(symbol: DocumentSymbol) {
    return h(
      'button',
      {
        type: 'button',
        className: 'breadcrumb',
        title: `${kindName(symbol.kind)} — line ${symbol.line + 1}`,
        onclick: () => editor && revealSymbol(editor, symbol),
      },
      rowLabel(symbol.name),
    )
  }
}

function kindName(kind: number): string {
  // Kind 5 reads KIND_NAMES[4], 'Class'; a number past the list's end, such as 27, gives
  // 'SymbolKind 27'.
  return kind === 0 ? 'Symbol' : (KIND_NAMES[kind - 1] ?? `SymbolKind ${kind}`)
}
