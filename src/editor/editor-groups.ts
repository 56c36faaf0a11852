import './editor-groups.css'
import { createEmitter } from '@tarn-forge/common/emitter'
import type * as Monaco from 'monaco-editor/editor.js'
import { claimFocus } from '../dom/focus-claim'
import { h } from '../dom/h'
import { iconButton } from '../widgets/buttons'
import { closeIcon } from '../widgets/icon'
import { bindSash } from '../widgets/sash'
import { createEditorGroup, type EditorGroup } from './editor-group'
import type { CodeEditor, TextModel } from './editor-types'
import type { DocumentView } from './hidden-views'
import { createOpenDocuments } from './open-documents'
import type { TabLabel } from './tab-strip'

/** At most two groups side by side. A document has one text model, whichever groups show it. */
export interface EditorGroups {
  groups(): EditorGroup[]
  activeGroup(): EditorGroup
  /** Shows the document of the active tab. */
  activeEditor(): CodeEditor
  /**
   * The editor on whose text or lines a command acts: the one that has the focus, which can be a read-only preview inside
   * another editor, else the active one.
   */
  focusedEditor(): Monaco.editor.ICodeEditor
  /** Whether the focus is in the text of an editor. */
  hasFocus(): boolean
  /**
   * Runs `open`, which opens a document unless it returns false, and then focuses the active editor. It also gets what is
   * typed meanwhile. Call this in the handler of the user's key or click.
   */
  focusAfter(open: () => Promise<boolean>): Promise<boolean>
  /** Focuses `focusedEditor` and runs one of its actions. */
  runAction(actionId: string): void
  /** Calls `setUp` for the editor of every group, now and whenever a group is created. */
  forEachEditor(setUp: (editor: CodeEditor) => void): void
  /** Adds an action to the editor of every group, present and future. */
  addEditorAction(action: Monaco.editor.IActionDescriptor): void
  /** Shows the active document in a second group as well. */
  splitRight(): void
  /** Moves the tabs of the second group to the first. */
  closeGroup(id: number): void
  /** A document that is open already keeps its text; `text` is for a new one. */
  openInActiveGroup(uri: string, label: string, text: string, languageId: string, takesFocus?: boolean): void
  /** Adds a tab to the active group without activating it, unless the group shows no document yet. */
  openBehind(uri: string, label: string, text: string, languageId: string): void
  /** Returns how the groups show the document, or last showed it. The active one comes first. */
  viewsOf(model: TextModel): [group: EditorGroup, view: DocumentView][]
  /**
   * Remembers the cursors and scroll positions of a document in all groups. Call the returned function with a document
   * that has the same text, or with the same one after edits that have restored its text.
   */
  rememberViews(model: TextModel): (next: TextModel) => void
  /** Replaces a document with another one in every group, keeping the cursor position. */
  replaceDocument(oldUri: string, uri: string, label: string, text: string, languageId: string): void
  moveTabToGroup(uri: string, targetId: number): void
  /**
   * Returns the file name of a document, with its folder if another open document has the same name or if the file is
   * in none of the open folders.
   */
  labelOf(uri: string): string
  /** Returns the same in two parts. */
  tabLabel(uri: string): TabLabel
  /** Documents from elsewhere show on their tabs where they are. */
  setOpenFolders(folders: readonly string[]): void
  /** Shows or hides the unsaved marker on the document's tabs. */
  setDirty(uri: string, dirty: boolean): void
  /** Marks the document's tabs to show that its file was deleted. */
  setDeleted(uri: string, deleted: boolean): void
  /**
   * Called when the user closes the last tab of a dirty document; returning false keeps the tab open.
   * By default the tab closes without confirmation.
   */
  beforeUserClose: (uri: string) => Promise<boolean>

  /** Another group became active; a change of tabs within a group doesn't count. */
  onDidChangeActiveEditor(listener: (editor: CodeEditor) => void): () => void
  onDidCreateGroup(listener: (group: EditorGroup) => void): () => void
  /** Fires when a document gets its first tab. */
  onDidOpenDocument(listener: (model: TextModel) => void): () => void
  /** Fires when a document or a group is opened or closed. */
  onDidChangeTabs(listener: () => void): () => void
}

const MIN_GROUP_WIDTH = 200

/** Throws if the page lacks the elements of the first group. */
export function createEditorGroups(center: HTMLElement, monaco: typeof Monaco): EditorGroups {
  const tabsElement = document.getElementById('editor-tabs')
  const editorElement = document.getElementById('editor')
  if (!tabsElement || !editorElement) {
    throw new Error('editor-groups: #editor-tabs or #editor is missing from the page')
  }

  const activeEditorChanged = createEmitter<[editor: CodeEditor]>()
  const groupCreated = createEmitter<[group: EditorGroup]>()
  const documentOpened = createEmitter<[model: TextModel]>()
  const tabsChanged = createEmitter<[]>()
  let groups: EditorGroup[] = []
  const documents = createOpenDocuments(monaco, {
    strips: () => groups.map(({ tabs }) => tabs),
    onOpened: documentOpened.emit,
  })

  const container = h('div', { id: 'editor-groups' })
  const first = buildGroup(1, tabsElement, editorElement)
  groups = [first]
  let active = first
  first.el.classList.add('active')
  container.append(first.el)
  center.append(container)

  const editorGroups: EditorGroups = {
    groups: () => [...groups],
    activeGroup: () => active,
    activeEditor: () => active.editor,
    focusedEditor() {
      // The focus can also be in the list beside the preview.
      const preview = document.activeElement?.closest('.peekview-widget')?.querySelector('.monaco-editor')
      return monaco.editor.getEditors().find((editor) => editor.getDomNode() === preview) ?? active.editor
    },
    hasFocus: () => groups.some(({ editor }) => editor.hasTextFocus()),
    async focusAfter(open) {
      const claim = claimFocus()
      try {
        const isOpened = await open()
        if (isOpened)
          claim.give(
            () => active.editor.focus(),
            (text) => {
              // One by one, so that the lines are indented.
              for (const character of text) active.editor.trigger('keyboard', 'type', { text: character })
            },
          )
        return isOpened
      } finally {
        claim.cancel()
      }
    },
    runAction(actionId) {
      const focused = editorGroups.focusedEditor()
      // A preview lacks the actions that were added to the editors of the groups.
      const isMissing = active.editor.getAction(actionId) && !focused.getAction(actionId)
      const editor = isMissing ? active.editor : focused
      editor.focus()
      editor.trigger('workbench', actionId, null)
    },
    forEachEditor(setUp) {
      for (const { editor } of groups) setUp(editor)
      groupCreated.on(({ editor }) => setUp(editor))
    },
    addEditorAction(action) {
      editorGroups.forEachEditor((editor) => {
        // An action is registered globally, so it would outlive its editor.
        const registration = editor.addAction(action)
        editor.onDidDispose(() => registration.dispose())
      })
    },
    beforeUserClose: async () => true,

    openInActiveGroup(uri, label, text, languageId, takesFocus = true) {
      const focused = document.activeElement
      show(documents.add(uri, label, text, languageId), active)
      if (takesFocus) active.editor.focus()
      // Monaco moves its Find box to the view of the new document, which takes the focus from it.
      else if (focused instanceof HTMLElement && focused.isConnected) focused.focus({ preventScroll: true })
      tabsChanged.emit()
    },

    openBehind(...document) {
      if (!active.tabs.activeUri()) return editorGroups.openInActiveGroup(...document, false)
      addTab(documents.add(...document), active)
      tabsChanged.emit()
    },

    splitRight() {
      if (groups.length > 1) return
      const source = active
      const group = buildGroup(2, h('div'), h('div'))
      group.sashEl = buildSash(first, group)
      group.el.append(
        iconButton(closeIcon, 'Close Editor Group', {
          className: 'editor-group-close',
          onclick: () => editorGroups.closeGroup(2),
        }),
      )
      container.append(group.sashEl, group.el)
      groups = [first, group]
      groupCreated.emit(group)

      const uri = source.tabs.activeUri()
      if (uri) show(uri, group)
      else group.editor.setModel(source.editor.getModel())
      group.editor.restoreViewState(source.editor.saveViewState())
      makeActive(group)
      group.editor.focus()
      tabsChanged.emit()
    },

    closeGroup(id) {
      const group = groups.find((other) => other.id === id)
      if (!group || group === first) return
      for (const uri of group.tabs.uris()) {
        if (first.tabs.uris().includes(uri)) continue
        addTab(uri, first)
        moveView(uri, group, first)
      }
      const inUse = active === group || !first.tabs.activeUri() ? group.tabs.activeUri() : undefined
      if (inUse) {
        moveView(inUse, group, first)
        show(inUse, first)
      }
      groups = [first]
      makeActive(first)
      group.editor.dispose()
      group.el.remove()
      group.sashEl?.remove()
      first.el.style.flexGrow = ''
      first.editor.focus()
      tabsChanged.emit()
    },

    viewsOf: (model) =>
      [active, ...groups.filter((group) => group !== active)].flatMap((group) => {
        const view = group.viewOf(model)
        return view ? [[group, view]] : []
      }),

    rememberViews(model) {
      const views = editorGroups.viewsOf(model)
      return (next) => {
        for (const [group, view] of views) group.setView(next, view)
      }
    },

    replaceDocument(oldUri, ...document) {
      const replaced = documents.model(oldUri)
      const restoreViews = replaced && editorGroups.rememberViews(replaced)
      const uri = documents.add(...document)
      const activeBefore = active
      for (const { tabs } of groups) {
        tabs.replace(oldUri, uri, ...documents.tabLabel(uri))
        documents.updateTabState(uri, tabs)
      }
      restoreViews?.(documents.model(uri)!)
      documents.release(oldUri)
      makeActive(activeBefore)
      tabsChanged.emit()
    },

    moveTabToGroup(uri, targetId) {
      const target = groups.find((group) => group.id === targetId)
      const source = groups.find((group) => group !== target && group.tabs.uris().includes(uri))
      if (!target || !source) return
      moveView(uri, source, target)
      show(uri, target)
      source.tabs.close(uri)
      makeActive(target)
      target.editor.focus()
    },

    labelOf: documents.labelOf,
    tabLabel: documents.tabLabel,

    setOpenFolders(folders) {
      documents.setOpenFolders(folders)
      tabsChanged.emit()
    },

    setDirty: documents.setDirty,
    setDeleted: documents.setDeleted,

    onDidChangeActiveEditor: activeEditorChanged.on,
    onDidCreateGroup: groupCreated.on,
    onDidOpenDocument: documentOpened.on,
    onDidChangeTabs: tabsChanged.on,
  }
  return editorGroups

  function buildGroup(id: 1 | 2, tabsEl: HTMLElement, editorEl: HTMLElement): EditorGroup {
    return createEditorGroup(monaco, id, tabsEl, editorEl, {
      modelOf: documents.model,
      beforeUserClose: async (uri, group) =>
        !documents.isDirty(uri) || isOpenInOtherGroup(uri, group) || editorGroups.beforeUserClose(uri),
      onUsed: makeActive,
      onTabClosed(uri, group) {
        if (!isOpenInOtherGroup(uri, group)) documents.release(uri)
        tabsChanged.emit()
      },
      onTabReceived: (uri, group) => editorGroups.moveTabToGroup(uri, group.id),
    })
  }

  /** Opens or activates the tab of a known document. */
  function show(uri: string, { tabs }: EditorGroup) {
    tabs.open(uri, ...documents.tabLabel(uri))
    documents.updateTabState(uri, tabs)
  }

  function addTab(uri: string, { tabs }: EditorGroup) {
    tabs.add(uri, ...documents.tabLabel(uri))
    documents.updateTabState(uri, tabs)
  }

  /** Gives a document the cursor and the scroll position that it has in another group. */
  function moveView(uri: string, from: EditorGroup, to: EditorGroup) {
    const model = documents.model(uri)
    if (model) to.setView(model, from.viewOf(model))
  }

  function makeActive(group: EditorGroup) {
    if (group === active) return
    active.el.classList.remove('active')
    group.el.classList.add('active')
    active = group
    activeEditorChanged.emit(group.editor)
  }

  function isOpenInOtherGroup(uri: string, group: EditorGroup) {
    return groups.some((other) => other !== group && other.tabs.uris().includes(uri))
  }
}

function buildSash(left: EditorGroup, right: EditorGroup) {
  const sash = h('div', { className: 'sash editor-sash-v' })
  bindSash(sash, 'x', () => {
    const startWidth = left.el.offsetWidth
    const totalWidth = startWidth + right.el.offsetWidth
    return {
      move(delta) {
        const width = Math.max(MIN_GROUP_WIDTH, Math.min(startWidth + delta, totalWidth - MIN_GROUP_WIDTH))
        // Use flex ratios instead of pixel widths so that both groups resize with the window.
        left.el.style.flexGrow = String(width / totalWidth)
        right.el.style.flexGrow = String(1 - width / totalWidth)
      },
    }
  })
  return sash
}
