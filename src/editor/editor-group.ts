import type * as Monaco from 'monaco-editor/editor.js'
import { h } from '../dom/h'
import { baseEditorOptions } from './editor-appearance'
import type { CodeEditor, TextModel } from './editor-types'
import { createHiddenViews, type DocumentView } from './hidden-views'
import { limitLongLines } from './long-lines'
import { createTabStrip, type TabStrip } from './tab-strip'

export interface EditorGroup {
  id: 1 | 2
  tabs: TabStrip
  editor: CodeEditor
  el: HTMLElement
  tabsEl: HTMLElement
  /** The dividing line to the group's left. */
  sashEl?: HTMLElement
  /** The cursor and scroll position that a document has in this group. */
  viewOf(model: TextModel): DocumentView | null
  setView(model: TextModel, view: DocumentView | null): void
}

interface Hooks {
  modelOf(uri: string): TextModel | undefined
  /** Returning false keeps the tab open. */
  beforeUserClose(uri: string, group: EditorGroup): Promise<boolean>
  /** The user works in the group, or one of its tabs was activated. */
  onUsed(group: EditorGroup): void
  onTabClosed(uri: string, group: EditorGroup): void
  /** A tab of the other group was dropped on this one. */
  onTabReceived(uri: string, group: EditorGroup): void
}

/** Builds a strip of tabs and the editor that shows the active one. */
export function createEditorGroup(
  monaco: typeof Monaco,
  id: 1 | 2,
  tabsEl: HTMLElement,
  editorEl: HTMLElement,
  hooks: Hooks,
): EditorGroup {
  tabsEl.classList.add('editor-group-tabs')
  // "monaco-component" applies the editor theme to its context menu, which is rendered outside the editor.
  editorEl.classList.add('editor-group-editor', 'monaco-component')
  const el = h('section', { className: 'editor-group' }, tabsEl, editorEl)
  el.dataset.groupId = String(id)

  const editor = createEditor(monaco, editorEl)
  const tabs = createTabStrip(tabsEl, {
    beforeUserClose: (uri) => hooks.beforeUserClose(uri, group),
    receive(uri, index) {
      hooks.onTabReceived(uri, group)
      tabs.move(uri, index)
    },
  })
  const hiddenViews = createHiddenViews()
  // The other group may still have the documents.
  editor.onDidDispose(() => monaco.editor.getModels().forEach((model) => void hiddenViews.set(model, null)))
  const group: EditorGroup = {
    id,
    tabs,
    editor,
    el,
    tabsEl,
    viewOf: (model) => (editor.getModel() === model ? editor.saveViewState() : hiddenViews.get(model)),
    setView(model, view) {
      if (editor.getModel() === model) editor.restoreViewState(view)
      else hiddenViews.set(model, view)
    },
  }

  tabs.onActivate((uri) => {
    const model = hooks.modelOf(uri)
    if (model) showModel(model)
    hooks.onUsed(group)
  })
  tabs.onClose((uri) => {
    if (tabs.uris().length === 0) {
      const hadFocus = el.contains(document.activeElement)
      editor.setModel(null)
      // An editor without a document can't have the focus. Only the second group has this button.
      if (hadFocus) el.querySelector<HTMLElement>('.editor-group-close')?.focus()
    }
    hooks.onTabClosed(uri, group)
  })
  el.addEventListener(
    'pointerdown',
    ({ target }) => {
      // Closing a group doesn't take the user away from the document in the other one.
      if (!(target instanceof Element && target.closest('.editor-group-close'))) hooks.onUsed(group)
    },
    true,
  )
  editor.onDidFocusEditorWidget(() => hooks.onUsed(group))
  for (const type of ['click', 'auxclick', 'dragend'] as const) {
    // Clicking a tab focuses the editor, except for a right click, which opens the context menu.
    tabsEl.addEventListener(type, ({ button }) => button !== 2 && editor.focus(), true)
  }
  return group

  function showModel(model: TextModel) {
    const shown = editor.getModel()
    if (shown === model) return
    if (shown) hiddenViews.set(shown, editor.saveViewState())
    const hadFocus = editorEl.contains(document.activeElement)
    editor.setModel(model)
    // Monaco keeps the focus only while the window has it, but another window may rename the file.
    if (hadFocus && !editorEl.contains(document.activeElement)) editor.focus()
    editor.restoreViewState(hiddenViews.get(model))
    hiddenViews.set(model, null)
  }
}

function createEditor(monaco: typeof Monaco, element: HTMLElement): CodeEditor {
  const editor = monaco.editor.create(element, {
    model: null,
    // Passed at creation, or Monaco would first measure its default font.
    ...baseEditorOptions,
    automaticLayout: true,
    glyphMargin: true,
    // Lets hovers and suggestions overflow a small editor.
    fixedOverflowWidgets: true,
  })
  limitLongLines(monaco, editor)
  // The editor keeps its automatic layout, but the previews in its reference lists don't inherit it: they are hidden
  // while the list loads and would be left with a size of 0.
  editor.updateOptions({ automaticLayout: false })
  assignGlyphLanes(monaco, editor)
  return editor
}

/**
 * Monaco doesn't assign the glyph margin's lanes when a model is set, which hides its breakpoints and bookmarks until
 * one of them changes. A change of the margin's widgets makes it assign them.
 */
function assignGlyphLanes(monaco: typeof Monaco, editor: CodeEditor) {
  const range = new monaco.Range(1, 1, 1, 1)
  const emptyNode = h('div')
  const emptyGlyph: Monaco.editor.IGlyphMarginWidget = {
    getId: () => 'assign-glyph-lanes',
    getDomNode: () => emptyNode,
    getPosition: () => ({ lane: monaco.editor.GlyphMarginLane.Center, zIndex: 0, range }),
  }
  editor.onDidChangeModel(() => {
    editor.addGlyphMarginWidget(emptyGlyph)
    editor.removeGlyphMarginWidget(emptyGlyph)
  })
}
