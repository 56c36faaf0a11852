import './editor-groups.css'
import { createEmitter } from '@tarn-forge/common/emitter'
import type * as Monaco from 'monaco-editor/editor.js'
import { h } from '../dom/h'
import { iconButton } from '../widgets/buttons'
import { closeIcon } from '../widgets/icon'
import { bindSash } from '../widgets/sash'
import { baseEditorOptions } from './editor-appearance'
import type { CodeEditor, TextModel } from './editor-types'
import { fileUriToPath, normalizeUri } from './file-uri'
import { limitBrackets, limitLongLines } from './long-lines'
import { createTabStrip, type TabLabel, type TabStrip } from './tab-strip'
import { distinguishingFolder, locationOutside, pathParts, uriLabelParts } from './uri-label'

export interface EditorGroup {
  id: 1 | 2
  tabs: TabStrip
  editor: CodeEditor
  el: HTMLElement
  tabsEl: HTMLElement
  /** The dividing line to the group's left. */
  sashEl?: HTMLElement
}

/** At most two groups side by side. A document has one text model, whichever groups show it. */
export interface EditorGroups {
  groups(): EditorGroup[]
  activeGroup(): EditorGroup
  activeEditor(): CodeEditor
  /** Focuses the active editor and runs one of its actions. */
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
  /** Replaces a document with another one in every group, keeping the cursor position. */
  replaceDocument(oldUri: string, uri: string, label: string, text: string, languageId: string): void
  moveTabToGroup(uri: string, targetId: number): void
  /**
   * Returns the file name of a document, with its folder if another open document has the same name or if the file is
   * in none of the open folders.
   */
  labelOf(uri: string): string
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

  const models = new Map<string, TextModel>()
  const labels = new Map<string, string>()
  const dirty = new Set<string>()
  const deleted = new Set<string>()
  let openFolders: readonly string[] = []
  const activeEditorChanged = createEmitter<[editor: CodeEditor]>()
  const groupCreated = createEmitter<[group: EditorGroup]>()
  const documentOpened = createEmitter<[model: TextModel]>()
  const tabsChanged = createEmitter<[]>()

  const container = h('div', { id: 'editor-groups' })
  const first = buildGroup(1, tabsElement, editorElement)
  let groups = [first]
  let active = first
  first.el.classList.add('active')
  container.append(first.el)
  center.append(container)

  const editorGroups: EditorGroups = {
    groups: () => [...groups],
    activeGroup: () => active,
    activeEditor: () => active.editor,
    runAction(actionId) {
      active.editor.focus()
      active.editor.trigger('workbench', actionId, null)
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
      show(addDocument(uri, label, text, languageId), active)
      if (takesFocus) active.editor.focus()
      tabsChanged.emit()
    },

    openBehind(...document) {
      if (!active.tabs.activeUri()) return editorGroups.openInActiveGroup(...document, false)
      const uri = addDocument(...document)
      active.tabs.add(uri, ...tabLabel(uri))
      updateTabState(uri, active.tabs)
      tabsChanged.emit()
    },

    splitRight() {
      if (groups.length > 1) return
      const source = active
      const group = buildGroup(2, h('div'), h('div'))
      group.sashEl = buildSash(group)
      group.el.append(buildCloseButton(group))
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
      for (const uri of group.tabs.uris()) if (!first.tabs.uris().includes(uri)) show(uri, first)
      groups = [first]
      makeActive(first)
      group.editor.dispose()
      group.el.remove()
      group.sashEl?.remove()
      first.el.style.flexGrow = ''
      first.editor.focus()
      tabsChanged.emit()
    },

    replaceDocument(oldUri, ...document) {
      const uri = addDocument(...document)
      const activeBefore = active
      for (const { tabs, editor } of groups) {
        const isShown = tabs.activeUri() === oldUri
        const view = editor.saveViewState()
        tabs.replace(oldUri, uri, ...tabLabel(uri))
        updateTabState(uri, tabs)
        if (isShown && tabs.activeUri() === uri) editor.restoreViewState(view)
      }
      release(oldUri)
      makeActive(activeBefore)
      tabsChanged.emit()
    },

    moveTabToGroup(uri, targetId) {
      const target = groups.find((group) => group.id === targetId)
      const source = groups.find((group) => group !== target && group.tabs.uris().includes(uri))
      if (!target || !source) return
      show(uri, target)
      source.tabs.close(uri)
      makeActive(target)
      target.editor.focus()
    },

    labelOf,

    setOpenFolders(folders) {
      openFolders = folders
      updateLabels()
      tabsChanged.emit()
    },

    setDirty(uri, isDirty) {
      if (isDirty) dirty.add(uri)
      else dirty.delete(uri)
      for (const { tabs } of groups) updateTabState(uri, tabs)
    },

    setDeleted(uri, isDeleted) {
      if (isDeleted) deleted.add(uri)
      else deleted.delete(uri)
      for (const { tabs } of groups) updateTabState(uri, tabs)
    },

    onDidChangeActiveEditor: activeEditorChanged.on,
    onDidCreateGroup: groupCreated.on,
    onDidOpenDocument: documentOpened.on,
    onDidChangeTabs: tabsChanged.on,
  }
  return editorGroups

  function addDocument(givenUri: string, label: string, text: string, languageId: string) {
    const uri = normalizeUri(givenUri)
    labels.set(uri, label)
    updateLabels()
    if (!models.has(uri)) {
      const resource = monaco.Uri.parse(uri)
      const model = monaco.editor.getModel(resource) ?? monaco.editor.createModel(text, languageId, resource)
      limitBrackets(model)
      models.set(uri, model)
      documentOpened.emit(model)
    }
    return uri
  }

  /** Opens or activates the tab of a known document. */
  function show(uri: string, group: EditorGroup) {
    group.tabs.open(uri, ...tabLabel(uri))
    updateTabState(uri, group.tabs)
  }

  function labelOf(uri: string) {
    const [name, folder] = tabLabel(uri)
    return folder ? `${name} (${folder})` : name
  }

  function tabLabel(uri: string): TabLabel {
    const label = labels.get(uri) ?? uriLabelParts(uri).label
    const location = locationOf(uri)
    const namesakes = [...labels.keys()].filter(
      (other) => other !== uri && labels.get(other) === label && locationOf(other) === location,
    )
    const folder = distinguishingFolder(uri, namesakes)
    return [label, location && folder ? locationOf(uri, pathParts(folder).length) : location || folder]
  }

  /** Returns "" for a document from an open folder. */
  function locationOf(uri: string, innermost = 1): string {
    const path = fileUriToPath(uri)
    const folder = path && locationOutside(pathParts(path).slice(0, -1), openFolders, innermost)
    return folder ? folder.join('/') : ''
  }

  function updateLabels() {
    for (const { tabs } of groups) for (const uri of tabs.uris()) tabs.setLabel(uri, ...tabLabel(uri))
  }

  function updateTabState(uri: string, tabs: TabStrip) {
    tabs.setDirty(uri, dirty.has(uri))
    tabs.setDeleted(uri, deleted.has(uri))
  }

  function makeActive(group: EditorGroup) {
    if (group === active) return
    active.el.classList.remove('active')
    group.el.classList.add('active')
    active = group
    activeEditorChanged.emit(group.editor)
  }

  function buildGroup(id: 1 | 2, tabsEl: HTMLElement, editorEl: HTMLElement): EditorGroup {
    tabsEl.classList.add('editor-group-tabs')
    // "monaco-component" applies the editor theme to its context menu, which is rendered outside the editor.
    editorEl.classList.add('editor-group-editor', 'monaco-component')
    const el = h('section', { className: 'editor-group' }, tabsEl, editorEl)
    el.dataset.groupId = String(id)

    const editor = monaco.editor.create(editorEl, {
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
    // Monaco doesn't assign the glyph margin's lanes when a model is set, which hides its breakpoints and bookmarks
    // until one of them changes. A change of the margin's widgets makes it assign them.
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
    const tabs = createTabStrip(tabsEl, {
      beforeUserClose: async (uri) =>
        !dirty.has(uri) || isOpenInOtherGroup(uri, group) || editorGroups.beforeUserClose(uri),
      receive(uri, index) {
        editorGroups.moveTabToGroup(uri, id)
        tabs.move(uri, index)
      },
    })
    const group: EditorGroup = { id, tabs, editor, el, tabsEl }
    const viewStates = new WeakMap<TextModel, Monaco.editor.ICodeEditorViewState | null>()

    tabs.onActivate((uri) => {
      const model = models.get(uri)
      if (model) showModel(model)
      makeActive(group)
    })
    tabs.onClose((uri) => {
      if (tabs.uris().length === 0) {
        const hadFocus = el.contains(document.activeElement)
        editor.setModel(null)
        // An editor without a document can't have the focus. Only the second group has this button.
        if (hadFocus) el.querySelector<HTMLElement>('.editor-group-close')?.focus()
      }
      if (!isOpenInOtherGroup(uri, group)) release(uri)
      tabsChanged.emit()
    })
    el.addEventListener('pointerdown', () => makeActive(group), true)
    editor.onDidFocusEditorWidget(() => makeActive(group))
    for (const type of ['click', 'auxclick', 'dragend'] as const) {
      // Clicking a tab focuses the editor, except for a right click, which opens the context menu.
      tabsEl.addEventListener(type, ({ button }) => button !== 2 && editor.focus(), true)
    }
    return group

    // Each document keeps its cursor and scroll position in each group.
    function showModel(model: TextModel) {
      const shown = editor.getModel()
      if (shown === model) return
      if (shown) viewStates.set(shown, editor.saveViewState())
      const hadFocus = editorEl.contains(document.activeElement)
      editor.setModel(model)
      // Monaco keeps the focus only while the window has it, but another window may rename the file.
      if (hadFocus && !editorEl.contains(document.activeElement)) editor.focus()
      editor.restoreViewState(viewStates.get(model) ?? null)
    }
  }

  function isOpenInOtherGroup(uri: string, group: EditorGroup) {
    return groups.some((other) => other !== group && other.tabs.uris().includes(uri))
  }

  function release(uri: string) {
    models.get(uri)?.dispose()
    models.delete(uri)
    labels.delete(uri)
    updateLabels()
    dirty.delete(uri)
    deleted.delete(uri)
  }

  function buildSash(group: EditorGroup) {
    const sash = h('div', { className: 'sash editor-sash-v' })
    bindSash(sash, 'x', () => {
      const left = first.el.offsetWidth
      const totalWidth = left + group.el.offsetWidth
      return {
        move(delta) {
          const width = Math.max(MIN_GROUP_WIDTH, Math.min(left + delta, totalWidth - MIN_GROUP_WIDTH))
          // Use flex ratios instead of pixel widths so that both groups resize with the window.
          first.el.style.flexGrow = String(width / totalWidth)
          group.el.style.flexGrow = String(1 - width / totalWidth)
        },
      }
    })
    return sash
  }

  function buildCloseButton({ id }: EditorGroup) {
    return iconButton(closeIcon, 'Close Editor Group', {
      className: 'editor-group-close',
      onclick: () => editorGroups.closeGroup(id),
    })
  }
}
