import { messageOf } from '@tarn-forge/common/ipc-result'
import { isMissing } from '@tarn-forge/common/is-missing'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { ElementRename } from '../../host/explorer/channels'
import type { LeaveQuestion } from '../../host/files/channels'
import { bridge } from '../bridge'
import { runInFocusedView } from '../commands/focused-view'
import type { KeyChords } from '../commands/key-chords'
import { addLostByReload } from '../commands/lost-by-reload'
import { menuKey } from '../commands/menu-rows'
import { listen } from '../dom/listen'
import { dispatch } from '../dom/page-events'
import type { CodeEditor, TextModel } from '../editor/editor-types'
import { fileBaseName, fileUriToPath, languageIdForFile, pathToFileUri } from '../editor/file-uri'
import { showToast } from '../toast/toast'
import type { WindowSettings } from '../workbench/window-settings'
import { startAutoSave } from './auto-save'
import { type Documents, hasFile } from './documents'
import { type Rename, toRename } from './rename'
import { replaceFirstText, replaceText } from './replace-text'
import { rememberFile, type Saving, type SavingHost, showSaveFailure } from './saving'
import { keepUnsavedText } from './unsaved-text'

interface FileCommandsHost extends SavingHost {
  documents: Documents
  saving: Saving
  settings: WindowSettings
  keyChords: KeyChords
}

const SAVE_ALL_CHORD_TIMEOUT_MS = 3000

/** Tracks the documents of all editors, handles the File menu, and confirms before unsaved text is lost. */
export function initFileCommands(host: FileCommandsHost): void {
  const { monaco, editorGroups, documents, saving, settings, opener, keyChords } = host
  let untitledCount = 0

  editorGroups.forEachEditor(trackEditor)
  editorGroups.onDidChangeActiveEditor(showTitle)
  editorGroups.onDidChangeTabs(() => {
    trackNewDocuments()
    showTitle()
  })
  documents.onDidChangeDirty((uri, dirty) => {
    editorGroups.setDirty(uri, dirty)
    showTitle()
  })
  documents.onDidChangeDeleted(editorGroups.setDeleted)
  listen(window, 'focus', documents.refresh)
  bridge.fsops.onChanged(({ renamed }) => {
    if (renamed) replaceDocuments(toRename(renamed))
    documents.refresh()
  })
  startAutoSave(documents, saving, settings)

  editorGroups.beforeUserClose = saving.mayClose
  Object.assign(window, {
    __tarnForgeMayLeave: saving.mayLeave,
    __tarnForgeUnsavedState: saving.unsavedState,
    __tarnForgeKeepUnsaved: keepUnsavedText(documents),
    __tarnForgeWaitForSaves: saving.waitForSaves,
  } satisfies LeaveQuestion)

  addLostByReload(() => {
    const { size } = new Set(editorGroups.groups().flatMap(({ tabs }) => tabs.uris()))
    return size > 0 && (size === 1 ? 'the open tab' : `${size} open tabs`)
  })

  const saveFocused = forFocusedDocument(saving.save)
  bridge.file.onMenuSave(() => {
    if (!runInFocusedView('menu:save')) saveFocused()
  })
  bridge.file.onMenuSaveAll(withErrorReport(saving.saveAll))
  keyChords.on(menuKey('menu:save-all')!, withErrorReport(saving.saveAll), SAVE_ALL_CHORD_TIMEOUT_MS)
  bridge.files.onMenuSaveAs(forFocusedDocument(saving.saveAs))
  bridge.files.onMenuRevert(forFocusedDocument(revertFile))
  bridge.files.onMenuNewTextFile(newTextFile)
  bridge.files.onMenuNewFile(withErrorReport(() => editorGroups.focusAfter(newFile)))
  bridge.files.onMenuOpenFile(withErrorReport(() => editorGroups.focusAfter(openFile)))
  bridge.files.onMenuOpenPath(
    withErrorReport((path: string) => editorGroups.focusAfter(() => openPath(path))),
  )
  bridge.files.onMenuCloseEditor(withErrorReport(closeEditor))
  bridge.build.onSaveDirty(withErrorReport(saveBeforeBuild))

  function trackEditor(editor: CodeEditor) {
    const trackModel = () => {
      const model = editor.getModel()
      if (model) documents.track(model)
      showTitle()
    }
    editor.onDidChangeModel(trackModel)
    trackModel()
  }

  /** A document can have a tab before an editor shows it. */
  function trackNewDocuments() {
    const known = new Set(documents.all())
    for (const { tabs } of editorGroups.groups())
      for (const uri of tabs.uris()) {
        const model = monaco.editor.getModel(monaco.Uri.parse(uri))
        if (model && !known.has(model)) documents.track(model)
      }
  }

  function showTitle() {
    const model = editorGroups.activeEditor().getModel()
    const mark = model && documents.isUriDirty(model.uri.toString()) ? '● ' : ''
    document.title = model ? `${mark}${editorGroups.labelOf(model.uri.toString())} — Tarnforge` : 'Tarnforge'
  }

  /** The documents of a renamed file or folder keep their tabs and their unsaved text. */
  function replaceDocuments({ newUriOf, element }: Rename) {
    for (const model of documents.all()) {
      const oldUri = model.uri.toString()
      const newUri = newUriOf(oldUri)
      if (newUri === undefined) continue
      const uri = monaco.Uri.parse(newUri)
      const replaced = monaco.editor.getModel(uri)
      if (replaced) giveUpFile(replaced)
      // A view that isn't an editor still shows it.
      if (monaco.editor.getModel(uri)) continue
      const label = fileBaseName(uri.path)
      const document = [model.getValue(), languageIdForFile(label)] as const
      const next = monaco.editor.createModel(...document, uri)
      documents.transferState(model, next, element !== undefined)
      // Before the new document's file is read, whose new name would be merged into the unsaved text.
      if (element)
        documents.runBetweenWrites(next, () => renameInUnsavedText(next, element)).catch(reportUnexpected)
      editorGroups.replaceDocument(oldUri, uri.toString(), label, ...document)
    }
  }

  /** The document's own file was deleted or replaced. Its unsaved text stays open, as that of a new file. */
  function giveUpFile(model: TextModel) {
    const uri = model.uri.toString()
    if (!documents.isUriDirty(uri)) {
      for (const { tabs } of editorGroups.groups()) if (tabs.uris().includes(uri)) tabs.close(uri)
      return
    }
    const label = newUntitledLabel()
    const text = model.getValue()
    const restoreViews = editorGroups.rememberViews(model)
    editorGroups.replaceDocument(uri, `untitled:${label}`, label, '', model.getLanguageId())
    const untitled = monaco.editor.getModel(monaco.Uri.parse(`untitled:${label}`))!
    replaceText(untitled, text)
    restoreViews(untitled)
  }

  /** A dirty document isn't reloaded, so it would keep the element's old name and conflict with its file. */
  async function renameInUnsavedText(model: TextModel, rename: ElementRename) {
    // A write that was pending at the rename may have saved the text, under the old name.
    if (!documents.isUriDirty(model.uri.toString())) return documents.refresh()
    const { renameNameAndDeclaration } = await import('@tarn-forge/xml-metadata/rename-declaration')
    await documents.waitForRedo(model)
    if (model.isDisposed()) return
    const withNewName = () => renameNameAndDeclaration(model.getValue(), rename.oldName, rename.newName)
    try {
      const latest = withNewName()
      if (model.canUndo() || model.canRedo()) {
        // The cursors follow this edit, but not the next ones.
        replaceText(model, latest)
        const restoreViews = editorGroups.rememberViews(model)
        // Undo must not bring the old name back, but what has been typed since the rename can still be undone.
        while (model.canUndo()) await model.undo()
        replaceFirstText(model, withNewName())
        replaceText(model, latest)
        restoreViews(model)
      } else replaceFirstText(model, latest)
    } catch (error) {
      showToast(`the unsaved text of ${rename.newName} still has the old name: ${messageOf(error)}`, 'error')
    }
    documents.acceptDiskChange(model, rename)
  }

  /** A preview can show a file that isn't open, which has nothing to save. */
  function forFocusedDocument(run: (model: TextModel) => Promise<unknown>) {
    return withErrorReport(async () => {
      const model = editorGroups.focusedEditor().getModel()
      if (model && documents.all().includes(model)) await run(model)
    })
  }

  function newTextFile() {
    const label = newUntitledLabel()
    opener.openInTab(`untitled:${label}`, label, '', 'xpp')
  }

  function newUntitledLabel() {
    let label: string
    do label = `Untitled-${++untitledCount}`
    while (monaco.editor.getModel(monaco.Uri.parse(`untitled:${label}`))) // a restored document
    return label
  }

  async function newFile() {
    const chosenPath = await bridge.files.saveAsDialog('untitled.xpp')
    if (!chosenPath) return false
    const path = await opener.documentPath(chosenPath)
    const uri = pathToFileUri(path)
    try {
      await bridge.file.save(uri, '')
    } catch (error) {
      showSaveFailure(fileBaseName(path), error)
      return false
    }
    documents.notifyWritten(uri, '')
    dispatch('xpp:aot-reload')
    openFileInTab(path, '')
    return true
  }

  async function openFile() {
    const model = editorGroups.activeEditor().getModel()
    const activePath = model && hasFile(model) ? fileUriToPath(model.uri.toString()) : undefined
    const file = await readOrShowError(bridge.files.openDialog(activePath ?? undefined))
    if (file) await openAndRemember(file.fsPath, file.content)
    return file !== null
  }

  async function openPath(path: string) {
    const text = await readOrShowError(bridge.files.read(path), path)
    if (text !== null) await openAndRemember(path, text)
    return text !== null
  }

  async function openAndRemember(givenPath: string, text: string) {
    const path = await opener.documentPath(givenPath)
    openFileInTab(path, text)
    rememberFile(path)
  }

  function openFileInTab(path: string, text: string) {
    opener.openInTab(pathToFileUri(path), fileBaseName(path), text, languageIdForFile(path), false)
  }

  async function revertFile(model: TextModel) {
    if (!hasFile(model)) return
    await saving.waitForSaves()
    if (documents.isUriDirty(model.uri.toString())) {
      const pressed = await bridge.files.confirm({
        message: `Are you sure you want to revert '${editorGroups.labelOf(model.uri.toString())}'?`,
        detail: 'Your changes will be lost.',
        buttons: ['Revert', 'Cancel'],
      })
      if (pressed !== 0) return
    }
    await readOrShowError(documents.revert(model), model.uri.path)
  }

  async function closeEditor() {
    const { tabs } = editorGroups.activeGroup()
    const uri = tabs.activeUri()
    if (uri) await tabs.closeWithConfirmation(uri)
  }

  /** The build waits for this reply, so it is sent even if saving fails. */
  async function saveBeforeBuild({ token }: { token: number }) {
    let saved = 0
    try {
      saved = await saving.saveFiles(false)
    } finally {
      const unsaved = await saving.unsavedPaths()
      await bridge.build.saveDirtyDone(token, saved, unsaved.map(fileBaseName))
    }
  }
}

/** Shows the error in a toast and returns null if the read fails. */
async function readOrShowError<T>(reading: Promise<T>, path?: string): Promise<T | null> {
  try {
    return await reading
  } catch (error) {
    const isGone = path !== undefined && isMissing(error)
    showToast(isGone ? `could not open ${fileBaseName(path)}: the file is gone` : messageOf(error), 'error')
    return null
  }
}

/** Wraps an async menu handler, which nothing awaits, so that its rejections are logged. */
function withErrorReport<T extends unknown[]>(run: (...args: T) => Promise<unknown>) {
  return (...args: T): void => void run(...args).catch(reportUnexpected)
}
