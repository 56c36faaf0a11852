import { canonicalFileUriKey } from '@tarn-forge/common/canonical-file-uri'
import { createEmitter } from '@tarn-forge/common/emitter'
import { errorCode } from '@tarn-forge/common/error-code'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { createTaskQueue, type TaskQueue } from '@tarn-forge/common/task-queue'
import { textHash } from '@tarn-forge/common/text-hash'
import { isWholeElement } from '@tarn-forge/xml-metadata/is-whole-element'
import { bridge } from '../bridge'
import { wasFocusedLast } from '../dom/last-focused-window'
import { dispatch } from '../dom/page-events'
import type { EditorGroups } from '../editor/editor-groups'
import type { TextModel } from '../editor/editor-types'
import { fileBaseName, fileUriToPath } from '../editor/file-uri'
import {
  acceptDiskText,
  type DiskText,
  followVersion,
  mergeDiskText,
  openedDiskText,
  presentBase,
  receiveDiskText,
  transferDiskText,
  withDiskText,
} from './disk-text'
import { createRedoKeeper } from './redo-keeper'
import { type Rename, toRename } from './rename'
import { replaceFirstText, replaceText } from './replace-text'
import { sampleDocument } from './sample-document'

/** Tracks the dirty and deleted state of open documents, and saves and reloads them. */
export interface Documents {
  /**
   * Call this whenever an editor shows the document. The first call starts tracking it and treats its text as
   * saved; later calls reload it if its file has changed.
   */
  track(model: TextModel): void
  /** Returns all tracked documents. */
  all(): TextModel[]
  /** Returns the document, or the one that has replaced it because its file was renamed. Call this after each `await`. */
  latest(model: TextModel): TextModel
  isUriDirty(uri: string): boolean
  /** Returns the dirty documents in the order in which they became dirty. */
  dirtyModels(): TextModel[]
  /** The `textHash` of the file's text to which the document's unsaved edits belong. */
  diskHash(model: TextModel): string
  /** Whether the document's file has been deleted. */
  isDeleted(model: TextModel): boolean
  /** Whether a save would bring back a deleted file. A document opened for a file yet to be created has none. */
  wouldRestoreFile(model: TextModel): boolean
  /**
   * After a rename, transfers the state of `model` to `next`, which has the same text and the new URI. With `isRewritten`,
   * the file has another text by now, and Undo can't return to this one.
   */
  transferState(model: TextModel, next: TextModel, isRewritten: boolean): void
  /**
   * Call this before an edit that the user hasn't made, because it leaves nothing to redo. Right after an Undo, it waits
   * until the user has had time to press Redo. Returns whether it had to wait.
   */
  waitForRedo(model: TextModel): Promise<boolean>
  /** Runs `work` after the document's pending writes. Saves that start meanwhile wait for it. */
  runBetweenWrites<T>(model: TextModel, work: () => Promise<T>): Promise<T>
  /**
   * Replaces the text by one that was never saved. `diskHash` is the `textHash` of the file's text to which its edits
   * belong. If another program has changed the file since, a save fails. Undo alone doesn't discard the restored text.
   */
  restoreUnsaved(model: TextModel, text: string, diskHash?: string): void
  /** Records that the document's text now includes a change of its file, so that a save doesn't conflict with it. */
  acceptDiskChange(model: TextModel, change: { oldHash: string; newHash: string }): void
  /** Reports a write that bypassed `saveEditorModel`. Open documents of that file get the new text. */
  notifyWritten(uri: string, text: string): void
  /**
   * Saves the document, or rejects with the reason. Edits made during the save keep the document dirty.
   * If another program has changed the file, the save fails unless `overwrite` is set. A deleted file is restored only
   * with one of the options. If the file was renamed, the text is saved under the new name.
   */
  saveEditorModel(model: TextModel, options?: SaveOptions): Promise<void>
  /** Resolves when all pending writes have finished. */
  waitForWrites(): Promise<unknown>
  /** Replaces the document's text with the file's content; rejects if the file can't be read. */
  revert(model: TextModel): Promise<void>
  /** Checks all files for external changes. Reloads the documents, or adds the changes to their unsaved text. */
  refresh(): void
  /**
   * Fires when a file or folder was renamed, in any window. Whatever is stored by URI has to follow it. The open
   * documents get their new URIs only after all listeners have been called.
   */
  onRename(listener: (rename: Rename) => void): () => void
  /** Fires after each edit of a dirty document, and when its file has changed. */
  onDidEdit(listener: (model: TextModel) => void): () => void
  /** Fires while a version of the document is being written. The write can still fail. */
  onWillSave(listener: (uri: string, versionId: number, hash: string) => void): () => void
  /**
   * Fires after this window has written a file, through `saveEditorModel` or `notifyWritten`. The former passes
   * the model version that was written, which is older than the current one if the user typed during the save.
   */
  onDidSave(listener: (uri: string, versionId?: number) => void): () => void
  /**
   * Fires after a document's text was replaced with its file's content, by a revert or an external change.
   * `hadEdits` tells whether unsaved edits were lost.
   */
  onDidLoad(listener: (uri: string, hadEdits: boolean) => void): () => void
  /**
   * Fires when the file of a document with unsaved edits has another text, also if its changes wait to be merged or
   * conflict with the edits. It can fire again with the same text.
   */
  onDidChangeFile(listener: (model: TextModel, text: string) => void): () => void
  /** Fires when a document becomes dirty or clean. Disposing a dirty document counts as becoming clean. */
  onDidChangeDirty(listener: (uri: string, dirty: boolean) => void): () => void
  onDidChangeDeleted(listener: (uri: string, deleted: boolean) => void): () => void
}

export interface SaveOptions {
  overwrite?: boolean
  /** Also creates a deleted file again. Set this only if the user has asked to save this very document. */
  restoreFile?: boolean
}

/** The last known state of a document's file. */
interface DiskState {
  file: DiskText
  isWriting: boolean
  deleted: boolean
  /** Whether `deleted` has been determined since the document was opened. */
  isChecked: boolean
  /** Whether an element file was opened incomplete, perhaps because another program was still writing it. */
  mayBeIncomplete: boolean
  /** Whether the document still has the text from before a rename that has changed it. */
  isBeforeRename: boolean
  /** Whether a change of the file is merged after the next edit, because there is something to redo. */
  awaitsEdit: boolean
  /** The file's document. A rename replaces it. */
  model: TextModel
  /** Writes are queued so that the latest text is written last. */
  enqueueWrite: TaskQueue
}

/** How often a file is read again that another program is still writing. */
const INCOMPLETE_RETRY_MS = 200

/** The last known text of a file that has never existed. */
const EMPTY_HASH = textHash('')

export function createDocuments(editorGroups: Pick<EditorGroups, 'viewsOf' | 'rememberViews'>): Documents {
  const redo = createRedoKeeper(editorGroups)
  const tracked = new Set<TextModel>()
  /** Also of disposed documents: a command may still hold one whose file was renamed. */
  const states = new WeakMap<TextModel, DiskState>()
  const dirty = new Map<string, TextModel>()
  const renamed = createEmitter<[Rename]>()
  const edited = createEmitter<[model: TextModel]>()
  const saving = createEmitter<[uri: string, versionId: number, hash: string]>()
  const saved = createEmitter<[uri: string, versionId?: number]>()
  const loaded = createEmitter<[uri: string, hadEdits: boolean]>()
  const fileChanged = createEmitter<[model: TextModel, text: string]>()
  const dirtyChanged = createEmitter<[uri: string, dirty: boolean]>()
  const deletedChanged = createEmitter<[uri: string, deleted: boolean]>()

  bridge.fsops.onChanged((change) => {
    if (change.renamed) renamed.emit(toRename(change.renamed))
  })

  // Each window broadcasts the URIs that it has written so that the others can reload them.
  const windows = new BroadcastChannel('tarn-forge.written-files')
  windows.onmessage = ({ data }) => refreshFile(data)
  bridge.files.onWritten(refreshFile)

  function refreshFile(uri: string) {
    const key = canonicalFileUriKey(uri)
    for (const model of tracked)
      if (canonicalFileUriKey(model.uri.toString()) === key) refresh(model).catch(reportUnexpected)
  }

  function track(model: TextModel, disk?: DiskState): DiskState {
    const known = states.get(model)
    if (known) return known
    const text = model.getValue()
    const state = disk ?? {
      file: openedDiskText(text, model.getAlternativeVersionId()),
      isWriting: false,
      deleted: false,
      isChecked: false,
      mayBeIncomplete: model.getLanguageId() === 'xml' && text !== '' && !isWholeElement(text),
      isBeforeRename: false,
      awaitsEdit: false,
      model,
      enqueueWrite: createTaskQueue(),
    }
    tracked.add(model)
    states.set(model, state)
    redo.track(model)
    model.onDidChangeContent(({ isUndoing, isRedoing }) => {
      if (model === state.model) followUndo(model, state, isUndoing, isRedoing)
      // During a write, the file's text may already be another one. The only copy of a deleted file is this one.
      const isSaved = isAtSavedVersion(model, state) && !state.isWriting && !state.deleted
      setDirty(model, !isSaved)
      if (!isSaved) edited.emit(model)
      if (state.isChecked && !state.awaitsEdit) return
      state.isChecked = true
      // A document can be opened for a file that doesn't exist yet, and only then may a save create it.
      refresh(model).catch(reportUnexpected)
    })
    model.onWillDispose(() => {
      tracked.delete(model)
      setDirty(model, false)
    })
    return state
  }

  /** A change of the file is undone together with the user's last edit before it, and restored together with that. */
  function followUndo(model: TextModel, disk: DiskState, isUndoing: boolean, isRedoing: boolean) {
    const version = model.getAlternativeVersionId()
    disk.file = followVersion(disk.file, version, isUndoing || isRedoing)
    if (!(isUndoing || isRedoing) || !disk.file.mergedVersions.includes(version)) return
    // Monaco allows the next step only once this one has ended.
    queueMicrotask(() => {
      if (model.isDisposed() || model.getAlternativeVersionId() !== version) return
      void (isUndoing ? model.undo() : model.redo())
    })
  }

  function isAtSavedVersion(model: TextModel, { model: current, file }: DiskState) {
    return model === current && model.getAlternativeVersionId() === file.savedVersion
  }

  function setDirty(model: TextModel, isDirty: boolean) {
    const uri = model.uri.toString()
    if (dirty.has(uri) === isDirty) return
    if (isDirty) dirty.set(uri, model)
    else dirty.delete(uri)
    dirtyChanged.emit(uri, isDirty)
  }

  function setDeleted(model: TextModel, isDeleted: boolean) {
    const disk = track(model)
    if (disk.deleted === isDeleted) return
    disk.deleted = isDeleted
    deletedChanged.emit(model.uri.toString(), isDeleted)
  }

  const wouldRestoreFile = ({ deleted, file }: DiskState) => deleted && file.hash !== EMPTY_HASH

  /** Whether a shorter text in the file may be one that another program hasn't written completely yet. */
  const wasWhole = ({ file, mayBeIncomplete }: DiskState) =>
    mayBeIncomplete || file.text === undefined || isWholeElement(file.text)

  async function write(disk: DiskState, { overwrite = false, restoreFile = false }: SaveOptions) {
    const { model } = disk
    const uri = model.uri.toString()
    // An earlier queued write may already have saved the latest text, or the document may have been closed.
    if (model.isDisposed() || (!dirty.has(uri) && !disk.deleted && !overwrite)) return
    if (wouldRestoreFile(disk) && !restoreFile && !overwrite)
      throw new Error(`${fileBaseName(model.uri.path)} was deleted; Save creates it again`)
    // Undo must be able to return to the saved text.
    model.pushStackElement()
    const text = model.getValue()
    disk.file = presentBase(disk.file)
    const { hash: expectedHash, received: included } = disk.file
    const version = model.getVersionId()
    const savedVersion = model.getAlternativeVersionId()
    disk.isWriting = true
    const writing = bridge.file.save(uri, text, overwrite ? undefined : expectedHash, disk.deleted)
    const hash = textHash(text) // computed while the host writes the file
    saving.emit(uri, version, hash)
    try {
      await writing
    } catch (error) {
      disk.isWriting = false
      // Marks the document as deleted, unless the file was renamed, or adds another program's change to it.
      const hasWaited = !overwrite && (await readFile(model, true))
      if (disk.file.hash === expectedHash && !hasWaited) throw error
      return write(disk, { restoreFile })
    }
    disk.isWriting = false
    const current = disk.model
    disk.file = withDiskText(disk.file, text, disk.file.savedVersion, { hash, included })
    if (!current.isDisposed()) {
      setDeleted(current, false)
      // A renamed file has a new document, whose versions are others.
      if (current === model) disk.file.savedVersion = savedVersion
      else if (current.getValue() === text) disk.file.savedVersion = current.getAlternativeVersionId()
      setDirty(current, !isAtSavedVersion(current, disk))
      reportUnsaved(current)
    }
    windows.postMessage(uri)
    saved.emit(uri, version)
    dispatch('xpp:aot-reload')
  }

  function loadText(model: TextModel, text: string) {
    const uri = model.uri.toString()
    const disk = track(model)
    const isOther = textHash(text) !== textHash(model.getValue())
    const hadEdits = isOther && dirty.has(uri)
    if (isOther) {
      // Undo must not make a save remove changes of the file that were never added to the unsaved edits.
      if (hadEdits) disk.file = receiveDiskText(disk.file, { hash: textHash(text), text })
      const hasHistory = model.canUndo() || model.canRedo()
      const replace = disk.isBeforeRename && !hasHistory ? replaceFirstText : redo.reloadText
      if (hadEdits) replace(model, text)
      else redo.keepDuring(model, text, () => replace(model, text))
    }
    disk.file = withDiskText(disk.file, text, model.getAlternativeVersionId())
    disk.isBeforeRename = false
    setDeleted(model, false)
    setDirty(model, false)
    loaded.emit(uri, hadEdits)
  }

  /** Reads the file between the writes, which change what its text is compared with. */
  function refresh(model: TextModel) {
    const disk = track(model)
    return disk.enqueueWrite(async () => {
      const { file, deleted } = disk
      await readFile(model)
      const isChanged = disk.file.hash !== file.hash || disk.file.hasConflict !== file.hasConflict
      if (isChanged || disk.deleted !== deleted) reportUnsaved(model)
    })
  }

  /** Auto Save may succeed now, and the host needs the hash of the file that the text belongs to. */
  function reportUnsaved(model: TextModel) {
    if (!model.isDisposed() && dirty.has(model.uri.toString())) edited.emit(model)
  }

  /**
   * Gives the document the changes of its file. Reads the file again while another program is writing it, and if the
   * document was saved or reverted meanwhile. Returns whether another program was writing it.
   */
  async function readFile(model: TextModel, isSaving = false): Promise<boolean> {
    const uri = model.uri.toString()
    const disk = track(model)
    let wasIncomplete = false
    // A rename replaces the model while its writes may still be queued.
    while (hasFile(model) && !model.isDisposed()) {
      const { hash, text: knownText } = disk.file
      const knownHash = knownText === undefined || disk.mayBeIncomplete ? undefined : hash
      const { text, failure } = await bridge.files.read(fileUriToPath(uri)!, knownHash, wasWhole(disk)).then(
        (text) => ({ text, failure: undefined }),
        (error) => ({ text: undefined, failure: errorCode(error) }),
      )
      if (failure === 'INCOMPLETE') {
        wasIncomplete = true
        await new Promise((resolve) => setTimeout(resolve, INCOMPLETE_RETRY_MS))
        continue
      }
      if (typeof text === 'string') await redo.wait(model)
      if (model.isDisposed() || disk.file.hash !== hash) continue
      // Other failures don't mean that the file was deleted.
      setDeleted(model, failure === 'ENOENT' || failure === 'ENOTDIR')
      if (text !== undefined) receiveText(model, text, isSaving)
      break
    }
    return wasIncomplete
  }

  /** Loads or merges the text of the file, which is null if the file still has the known one. */
  function receiveText(model: TextModel, text: string | null, isSaving: boolean) {
    const uri = model.uri.toString()
    const disk = track(model)
    disk.mayBeIncomplete = false
    const awaitsEdit = !isSaving && text !== null && dirty.has(uri) && model.canRedo()
    disk.awaitsEdit = awaitsEdit
    if (awaitsEdit) return reportFileChange(model, text)
    if (dirty.has(uri)) return mergeText(model, text ?? disk.file.text!)
    if (text === null) return
    loadText(model, text)
    // The other windows must have the new text before they draw the markers that this one has moved.
    if (wasFocusedLast()) windows.postMessage(uri)
  }

  /** Adds the changes of the file to the unsaved text, which can then be saved, unless these changes touch. */
  function mergeText(model: TextModel, text: string) {
    const disk = track(model)
    const version = model.getAlternativeVersionId()
    const { hash } = disk.file
    const { disk: file, merged } = mergeDiskText(disk.file, text, model.getValue(), version)
    disk.file = file
    if (merged !== undefined) {
      disk.isBeforeRename = false
      redo.keepDuring(model, merged, () => {
        // If Undo goes on to the user's last edit, only that one is shown.
        if (file.mergedVersions.includes(version)) replaceText(model, merged, { before: [], after: () => [] })
        else redo.reloadText(model, merged)
      })
    }
    if (textHash(text) === textHash(model.getValue())) return loadText(model, text)
    if (disk.file.hash !== hash || disk.file.hasConflict) reportFileChange(model, text)
  }

  function reportFileChange(model: TextModel, text: string) {
    // The other windows must read the new text before they draw the markers that this one moves.
    if (wasFocusedLast()) windows.postMessage(model.uri.toString())
    fileChanged.emit(model, text)
  }

  return {
    track: (model) => void (tracked.has(model) ? refresh(model).catch(reportUnexpected) : track(model)),
    all: () => [...tracked],
    latest: (model) => states.get(model)?.model ?? model,
    isUriDirty: (uri) => dirty.has(uri),
    dirtyModels: () => [...dirty.values()],
    diskHash: (model) => presentBase(track(model).file).hash,
    isDeleted: (model) => states.get(model)?.deleted === true,
    wouldRestoreFile: (model) => wouldRestoreFile(track(model)),
    transferState(model, next, isRewritten) {
      // Share the state object, since a write of the old document may still be pending.
      const disk = track(model)
      disk.model = next
      disk.isBeforeRename = isRewritten
      const savedVersion = dirty.has(model.uri.toString()) ? undefined : next.getAlternativeVersionId()
      disk.file = transferDiskText(disk.file, savedVersion)
      track(next, disk)
      if (!dirty.has(model.uri.toString())) return
      setDirty(next, true)
      edited.emit(next)
    },
    restoreUnsaved(model, text, diskHash) {
      const disk = track(model)
      const { hash, text: diskText } = disk.file
      const isChanged = diskHash !== undefined && diskHash !== hash
      const base = isChanged ? { hash: diskHash, text: undefined } : { hash, text: diskText }
      disk.file = receiveDiskText(disk.file, base)
      replaceText(model, text)
    },
    acceptDiskChange(model, change) {
      const disk = track(model)
      disk.file = acceptDiskText(disk.file, change)
      disk.isBeforeRename = false
    },
    notifyWritten(uri, text) {
      windows.postMessage(uri)
      for (const model of tracked) if (model.uri.toString() === uri) loadText(model, text)
      saved.emit(uri)
    },
    runBetweenWrites: (model, work) => track(model).enqueueWrite(work),
    async saveEditorModel(model, options = {}) {
      const disk = track(model)
      for (;;) {
        const { model: written } = disk
        try {
          return await disk.enqueueWrite(() => write(disk, options))
        } catch (error) {
          // If the file was renamed meanwhile, its text is saved under the new name.
          if (disk.model === written) throw error
        }
      }
    },
    waitForRedo: redo.wait,
    waitForWrites: () => Promise.all([...tracked].map((model) => track(model).enqueueWrite(() => {}))),
    async revert(model) {
      const path = fileUriToPath(model.uri.toString())!
      const text = await bridge.files.read(path, undefined, wasWhole(track(model)))
      if (!model.isDisposed()) loadText(model, text!)
    },
    refresh() {
      for (const model of tracked) refresh(model).catch(reportUnexpected)
    },
    onRename: renamed.on,
    onDidEdit: edited.on,
    onWillSave: saving.on,
    onDidSave: saved.on,
    onDidLoad: loaded.on,
    onDidChangeFile: fileChanged.on,
    onDidChangeDirty: dirtyChanged.on,
    onDidChangeDeleted: deletedChanged.on,
  }
}

/** Whether the document is backed by a file. The sample document has a file URI but no file. */
export function hasFile(document: { uri: TextModel['uri'] | string }): boolean {
  const uri = document.uri.toString()
  return uri.startsWith('file:') && uri !== sampleDocument[0]
}
