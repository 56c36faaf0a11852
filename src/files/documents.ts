import { createEmitter } from '@tarn-forge/common/emitter'
import { textStamp } from '@tarn-forge/common/text-stamp'
import type { editor } from 'monaco-editor/editor.js'
import { bridge } from '../bridge'
import { dispatch } from '../dom/page-events'
import { fileUriToPath } from '../editor/file-uri'
import { sampleDocument } from '../main/sample-document'
import { replaceText } from './replace-text'

type TextModel = editor.ITextModel

/** Which open documents differ from their files, and the one way in which their text gets there. */
export interface Documents {
  /** Follows the document from now on; the text that it holds now counts as saved. */
  track(model: TextModel): void
  isUriDirty(uri: string): boolean
  /** The one that changed first comes first. */
  dirtyModels(): TextModel[]
  /** Tells that the file was written by other ways than these; a document that shows it takes the text over. */
  takeWritten(uri: string, text: string): void
  /**
   * Writes the text to the document's file and fails with the reason. What is typed meanwhile keeps the document
   * dirty. Text that somebody else has put into the file is replaced only with `overwrite`.
   */
  saveEditorModel(model: TextModel, options?: { overwrite?: boolean }): Promise<void>
  /** Puts the file's present text in the place of the document's; fails with the reason. */
  revert(model: TextModel): Promise<void>
  /** Shows in every document without unsaved text what others have written to its file. */
  refreshClean(): void
  onDidEdit(listener: (model: TextModel) => void): () => void
  /** The document became dirty or clean, or went away with its unsaved text. */
  onDidChangeDirty(listener: (uri: string, dirty: boolean) => void): () => void
}

interface Tracked {
  /** The mark of the text that was last read or written. */
  onDisk: string
  /** Settles when every write so far has ended. */
  written: Promise<unknown>
}

export function createDocuments(): Documents {
  const tracked = new Map<TextModel, Tracked>()
  const dirty = new Map<string, TextModel>()
  const edited = createEmitter<[model: TextModel]>()
  const dirtyChanged = createEmitter<[uri: string, dirty: boolean]>()

  function track(model: TextModel): Tracked {
    const known = tracked.get(model)
    if (known) return known
    const document = { onDisk: textStamp(model.getValue()), written: Promise.resolve() }
    tracked.set(model, document)
    model.onDidChangeContent(() => {
      setDirty(model, true)
      edited.emit(model)
    })
    model.onWillDispose(() => {
      tracked.delete(model)
      setDirty(model, false)
    })
    return document
  }

  function setDirty(model: TextModel, isDirty: boolean) {
    const uri = model.uri.toString()
    if (dirty.has(uri) === isDirty) return
    if (isDirty) dirty.set(uri, model)
    else dirty.delete(uri)
    dirtyChanged.emit(uri, isDirty)
  }

  async function write(model: TextModel, document: Tracked, overwrite: boolean) {
    const uri = model.uri.toString()
    // The write before this one may have taken the newest text already, or the document may be gone.
    if (dirty.get(uri) !== model && !overwrite) return
    const text = model.getValue()
    const version = model.getVersionId()
    const writing = bridge.file.save(uri, text, overwrite ? undefined : document.onDisk)
    const stamp = textStamp(text) // while the host is busy with it
    await writing
    document.onDisk = stamp
    if (!model.isDisposed() && model.getVersionId() === version) setDirty(model, false)
    dispatch('xpp:aot-reload')
  }

  async function readAgain(model: TextModel, mayReplace: () => boolean) {
    const text = await bridge.files.read(fileUriToPath(model.uri.toString())!)
    if (!model.isDisposed() && mayReplace()) takeText(model, text)
  }

  function takeText(model: TextModel, text: string) {
    const stamp = textStamp(text)
    if (stamp !== textStamp(model.getValue())) replaceText(model, text)
    track(model).onDisk = stamp
    setDirty(model, false)
  }

  return {
    track,
    isUriDirty: (uri) => dirty.has(uri),
    dirtyModels: () => [...dirty.values()],
    takeWritten(uri, text) {
      for (const model of tracked.keys()) if (model.uri.toString() === uri) takeText(model, text)
    },
    saveEditorModel(model, { overwrite = false } = {}) {
      const document = track(model)
      // One write after the other, so that the newest text lands last.
      const done = document.written.then(() => write(model, document, overwrite))
      document.written = done.catch(() => {}) // the caller hears of it
      return done
    },
    revert: (model) => readAgain(model, () => true),
    refreshClean() {
      for (const model of tracked.keys()) {
        if (!hasFile(model) || dirty.has(model.uri.toString())) continue
        const version = model.getVersionId()
        readAgain(model, () => model.getVersionId() === version).catch(() => {
          // The file is gone or no text any more: the document is all that is left of it.
        })
      }
    },
    onDidEdit: edited.on,
    onDidChangeDirty: dirtyChanged.on,
  }
}

/** The sample has a file's URI but no file: it is saved like a new document. */
export function hasFile(model: TextModel): boolean {
  return model.uri.scheme === 'file' && model.uri.toString() !== sampleDocument[0]
}
