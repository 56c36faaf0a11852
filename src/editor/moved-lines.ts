import { createEmitter } from '@tarn-forge/common/emitter'
import type * as Monaco from 'monaco-editor/editor.js'
import type { Documents } from '../files/documents'
import type { TextModel } from './editor-types'
import { normalizeUri } from './file-uri'
import { type LineEdit, lineAfterEdits, lineEditsOf } from './line-edits'

interface Position {
  line: number
  column: number
}

interface BuildFinding extends Partial<Position> {
  file?: string
  /** When the file was read, as a `Date.now()` value. */
  readAt?: number
}

interface DocumentEdit extends LineEdit {
  /** Increases with every edit in this window. */
  number: number
  /** When the file got the edit, as a `Date.now()` value; infinite until then. */
  savedAt: number
}

export type MovedLines = ReturnType<typeof trackMovedLines>

/** Remembers how edits in this window have moved lines, so that earlier positions can still be found. */
export function trackMovedLines(
  monaco: Pick<typeof Monaco, 'editor'>,
  documents: Pick<Documents, 'onDidLoad' | 'onDidSave'>,
) {
  const editsByUri = new Map<string, DocumentEdit[]>()
  const moved = createEmitter<[uri: string]>()
  let lastNumber = 0

  for (const model of monaco.editor.getModels()) track(model)
  monaco.editor.onDidCreateModel(track)
  documents.onDidSave(markSaved)
  // The text is now the file's.
  documents.onDidLoad((uri) => markSaved(uri))

  return {
    /** Fires when lines of the document have moved. */
    onDidMove: moved.on,
    /** Returns what a build has found with the line to which edits have moved it since the build has read the file. */
    atPresentLine<Finding extends BuildFinding>(finding: Finding): Finding {
      const { file, line, column = 1, readAt } = finding
      if (!file || !line || readAt === undefined) return finding
      const laterEdits = editsOf(normalizeUri(file)).filter(({ savedAt }) => savedAt > readAt)
      return { ...finding, line: lineAfterEdits(laterEdits, { line, column }) }
    },
    /** Returns a function that returns the present line of what is at the position now. */
    follow(uri: string, position: Position): () => number {
      const since = lastNumber
      return () =>
        lineAfterEdits(
          editsOf(uri).filter(({ number }) => number > since),
          position,
        )
    },
  }

  function track(model: TextModel) {
    const uri = model.uri.toString()
    model.onDidChangeContent((event) => {
      const edits = lineEditsOf(event)
      if (edits.length === 0) return
      const added = edits.map((edit) => ({
        ...edit,
        number: ++lastNumber,
        savedAt: Number.POSITIVE_INFINITY,
      }))
      editsByUri.set(uri, editsOf(uri).concat(added))
      moved.emit(uri)
    })
    model.onWillDispose(() => {
      const saved = editsOf(uri).filter(({ savedAt }) => savedAt < Number.POSITIVE_INFINITY)
      if (saved.length === editsOf(uri).length) return
      editsByUri.set(uri, saved)
      moved.emit(uri)
    })
  }

  function markSaved(uri: string, versionId = Number.POSITIVE_INFINITY) {
    const now = Date.now()
    for (const edit of editsOf(uri))
      if (edit.savedAt === Number.POSITIVE_INFINITY && edit.versionId <= versionId) edit.savedAt = now
  }

  function editsOf(uri: string) {
    return editsByUri.get(uri) ?? []
  }
}
