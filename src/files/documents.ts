import { createEmitter } from '@tarn-forge/common/emitter'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { textHash } from '@tarn-forge/common/text-hash'
import { bridge } from '../bridge'
import { dispatch } from '../dom/page-events'
import type { TextModel } from '../editor/editor-types'
import { fileUriToPath } from '../editor/file-uri'
import { replaceText } from './replace-text'
import { sampleDocument } from './sample-document'

/** How the open documents stand to their files, and the one way in which their text gets there. */
export interface Documents {
  /**
   * To be called when the document comes to the front. It is followed from the first time on, when its text
   * counts as saved; later its file may have changed.
   */
  track(model: TextModel): void
  /** Every document that is followed. */
  all(): TextModel[]
  isUriDirty(uri: string): boolean
  /** The one that changed first comes first. */
  dirtyModels(): TextModel[]
  /** Somebody has removed the document's file. */
  isDeleted(model: TextModel): boolean
  /** The second document, of the same text, takes the first one's place: its file has another name now. */
  continueAs(model: TextModel, next: TextModel): void
  /** Tells that the file was written by other ways than these; a document that shows it takes the text over. */
  takeWritten(uri: string, text: string): void
  /**
   * Writes the text to the document's file and fails with the reason. What is typed meanwhile keeps the document
   * dirty. Text that somebody else has put into the file is replaced only with `overwrite`.
   */
  saveEditorModel(model: TextModel, options?: { overwrite?: boolean }): Promise<void>
  /** Completes when the writes that are under way have ended, unless they take long. */
  whenWritten(): Promise<unknown>
  /** Puts the file's present text in the place of the document's; fails with the reason. */
  revert(model: TextModel): Promise<void>
  /** Shows what others have done to the files: documents without unsaved text take the new text over. */
  refresh(): void
  onDidEdit(listener: (model: TextModel) => void): () => void
  /** The document became dirty or clean, or went away with its unsaved text. */
  onDidChangeDirty(listener: (uri: string, dirty: boolean) => void): () => void
  onDidChangeDeleted(listener: (uri: string, deleted: boolean) => void): () => void
}

/** What is known of a document's file. */
interface DiskState {
  /** The mark of the text that was last read or written. */
  text: string
  deleted: boolean
  /** Settles when every write so far has ended. */
  written: Promise<unknown>
}

/** Whoever closes a document while its disk hangs is asked about it instead of kept waiting. */
const WRITTEN_SOON_MS = 1000

export function createDocuments(): Documents {
  const tracked = new Map<TextModel, DiskState>()
  const dirty = new Map<string, TextModel>()
  const edited = createEmitter<[model: TextModel]>()
  const dirtyChanged = createEmitter<[uri: string, dirty: boolean]>()
  const deletedChanged = createEmitter<[uri: string, deleted: boolean]>()

  // Every window tells the others what it has written.
  const windows = new BroadcastChannel('tarn-forge.written-files')
  windows.onmessage = ({ data }) => {
    for (const model of tracked.keys()) if (model.uri.toString() === data) refresh(model)
  }

  function track(model: TextModel, disk?: DiskState): DiskState {
    const known = tracked.get(model)
    if (known) return known
    const state = disk ?? { text: textHash(model.getValue()), deleted: false, written: Promise.resolve() }
    tracked.set(model, state)
    model.onDidChangeContent(() => {
      setDirty(model, true)
      edited.emit(model)
    })
    model.onWillDispose(() => {
      tracked.delete(model)
      setDirty(model, false)
    })
    return state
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

  async function write(model: TextModel, disk: DiskState, overwrite: boolean) {
    const uri = model.uri.toString()
    // The write before this one may have taken the newest text already, or the document may be gone.
    if (model.isDisposed() || (!dirty.has(uri) && !disk.deleted && !overwrite)) return
    const text = model.getValue()
    const version = model.getVersionId()
    const writing = bridge.file.save(uri, text, overwrite ? undefined : disk.text)
    const hash = textHash(text) // while the host is busy with it
    await writing
    disk.text = hash
    if (!model.isDisposed()) {
      setDeleted(model, false)
      if (model.getVersionId() === version) setDirty(model, false)
    }
    windows.postMessage(uri)
    dispatch('xpp:aot-reload')
  }

  function takeText(model: TextModel, text: string) {
    const hash = textHash(text)
    if (hash !== textHash(model.getValue())) replaceText(model, text)
    track(model).text = hash
    setDeleted(model, false)
    setDirty(model, false)
  }

  async function refresh(model: TextModel) {
    if (!hasFile(model)) return
    const uri = model.uri.toString()
    const wasDirty = dirty.has(uri)
    const version = model.getVersionId()
    let isGone = false
    const text = await bridge.files.read(fileUriToPath(uri)!, track(model).text).catch((error) => {
      // A file that can't be read for another reason is still there.
      isGone = /^(ENOENT|ENOTDIR)\b/.test(messageOf(error))
      return null
    })
    if (model.isDisposed()) return
    setDeleted(model, isGone)
    // What was typed meanwhile is newer than what was read.
    if (text !== null && !wasDirty && model.getVersionId() === version) takeText(model, text)
  }

  return {
    track: (model) => void (tracked.has(model) ? refresh(model) : track(model)),
    all: () => [...tracked.keys()],
    isUriDirty: (uri) => dirty.has(uri),
    dirtyModels: () => [...dirty.values()],
    isDeleted: (model) => tracked.get(model)?.deleted === true,
    continueAs(model, next) {
      // The same state, since a write of the old document may still be under way.
      track(next, track(model))
      if (!dirty.has(model.uri.toString())) return
      setDirty(next, true)
      edited.emit(next)
    },
    takeWritten(uri, text) {
      windows.postMessage(uri)
      for (const model of tracked.keys()) if (model.uri.toString() === uri) takeText(model, text)
    },
    saveEditorModel(model, { overwrite = false } = {}) {
      const disk = track(model)
      // One write after the other, so that the newest text lands last.
      const done = disk.written.then(() => write(model, disk, overwrite))
      disk.written = done.catch(() => {}) // the caller hears of it
      return done
    },
    whenWritten: () =>
      Promise.race([
        Promise.all([...tracked.values()].map(({ written }) => written)),
        new Promise((resolve) => setTimeout(resolve, WRITTEN_SOON_MS)),
      ]),
    async revert(model) {
      const text = await bridge.files.read(fileUriToPath(model.uri.toString())!)
      if (!model.isDisposed()) takeText(model, text!)
    },
    refresh() {
      for (const model of tracked.keys()) refresh(model)
    },
    onDidEdit: edited.on,
    onDidChangeDirty: dirtyChanged.on,
    onDidChangeDeleted: deletedChanged.on,
  }
}

/** The sample has a file's URI but no file: it is saved like a new document. */
export function hasFile(model: TextModel): boolean {
  return model.uri.scheme === 'file' && model.uri.toString() !== sampleDocument[0]
}
