import { createEmitter } from '@tarn-forge/common/emitter'
import { textHash } from '@tarn-forge/common/text-hash'
import type * as Monaco from 'monaco-editor/editor.js'
import type { Documents } from '../files/documents'
import type { TextModel } from './editor-types'
import { normalizeUri } from './file-uri'
import {
  changesBeforeNewModel,
  changesToAndFrom,
  type LineChange,
  lineAfterChanges,
  lineBeforeChanges,
  onLineChange,
} from './line-edits'

interface Position {
  line: number
  column: number
}

/** A position in a file, as it was with the text that has this `textHash`. By default, that is the saved text. */
export interface FilePosition extends Partial<Position> {
  file?: string
  textHash?: string
  /** The line in an earlier text, from which it can be followed through changes that were undone since. */
  found?: { line: number; textHash: string }
}

interface SavedText {
  hash: string
  /** The number of the document's changes that it includes. */
  changeCount: number
}

interface History {
  /** What has moved the document's lines since it was opened. */
  changes: LineChange[]
  /** The file's texts since then. */
  savedTexts: SavedText[]
  /** The host reports what it has found in a text before the page knows that it was saved. */
  writtenText?: SavedText
}

/** Returns how many of the document's changes its file has. */
const savedCount = ({ savedTexts }: History) => savedTexts.at(-1)?.changeCount ?? 0

/** Converts between the present lines and those of the texts that the files had at one moment. */
export interface FormerLines {
  toPresent(uri: string, position: Position): number
  toFormer(uri: string, line: number): number
}

export type MovedLines = ReturnType<typeof trackMovedLines>

/** Remembers how edits have moved the lines of open documents, so that positions in their saved texts can be found. */
export function trackMovedLines(
  monaco: Pick<typeof Monaco, 'editor'>,
  documents: Pick<
    Documents,
    'onDidLoad' | 'onDidChangeFile' | 'onWillSave' | 'onDidSave' | 'onRename' | 'diskHash'
  >,
) {
  const histories = new Map<string, History>()
  /** By the new URIs of renamed documents, which get their new models next. */
  const renamed = new Map<string, History>()
  const moved = createEmitter<[uri: string]>()

  for (const model of monaco.editor.getModels()) track(model)
  monaco.editor.onDidCreateModel(track)
  documents.onWillSave((uri, versionId, hash) => {
    const history = histories.get(uri)
    if (history) history.writtenText = { hash, changeCount: countChanges(history, versionId) }
  })
  documents.onDidSave(addSavedText)
  documents.onDidLoad((uri) => addSavedText(uri))
  documents.onDidChangeFile((model, text) => {
    const history = histories.get(model.uri.toString())
    if (!history) return
    const [toSaved, fromSaved] = changesToAndFrom(model, text)
    history.changes.push(toSaved)
    history.savedTexts.push({ hash: textHash(text), changeCount: history.changes.length })
    history.changes.push(fromSaved)
    moved.emit(model.uri.toString())
  })
  documents.onRename(({ newUriOf }) => {
    for (const [uri, history] of [...histories]) {
      const newUri = newUriOf(uri)
      if (newUri === undefined) continue
      histories.delete(uri)
      history.changes = changesBeforeNewModel(history.changes)
      renamed.set(newUri, history)
    }
  })

  return {
    /** Fires when lines of the document have moved. */
    onDidMove: moved.on,
    /** Returns the position with the line to which edits have moved it. */
    atPresentLine<Place extends FilePosition>(place: Place): Place {
      const { file, line, column = 1, textHash, found } = place
      const history = file && line ? histories.get(normalizeUri(file)) : undefined
      if (!history) return place
      const { savedTexts, writtenText, changes } = history
      const known = writtenText ? [...savedTexts, writtenText] : savedTexts
      const textOf = (wanted?: string) => known.findLast(({ hash }) => hash === wanted)
      const foundIn = textOf(found?.textHash)
      const since = foundIn ?? textOf(textHash) ?? savedTexts.at(-1)
      const position = { line: foundIn ? found!.line : line!, column }
      return { ...place, line: lineAfterChanges(changes.slice(since?.changeCount), position) }
    },
    /** Returns the number that a line of the document has in the saved file. */
    savedLine(uri: string, line: number): number {
      const history = histories.get(uri)
      return history ? lineBeforeChanges(history.changes.slice(savedCount(history)), line) : line
    },
    /** Remembers the texts that the files have now, without unsaved edits. */
    rememberSaved(): FormerLines {
      const counts = new Map([...histories.values()].map((history) => [history, savedCount(history)]))
      function changesSince(uri: string) {
        const history = histories.get(uri)
        return history ? history.changes.slice(counts.get(history) ?? 0) : []
      }
      return {
        toPresent: (uri, position) => lineAfterChanges(changesSince(uri), position),
        toFormer: (uri, line) => lineBeforeChanges(changesSince(uri), line),
      }
    },
    /** Returns a function that returns the present line of what is at the position now. */
    follow(uri: string, position: Position): () => number {
      const known = histories.get(uri)
      const count = known?.changes.length ?? 0
      return () => {
        // The document may have been opened since.
        const { changes = [] } = known ?? histories.get(uri) ?? {}
        return lineAfterChanges(changes.slice(count), position)
      }
    },
  }

  function track(model: TextModel) {
    const uri = model.uri.toString()
    const history = renamed.get(uri) ?? { changes: [], savedTexts: [] }
    renamed.delete(uri)
    histories.set(uri, history)
    onLineChange(model, (change) => {
      if (history.changes.length === 0)
        history.savedTexts.push({ hash: documents.diskHash(model), changeCount: 0 })
      history.changes.push(change)
      moved.emit(uri)
    })
    model.onWillDispose(() => {
      if (histories.get(uri) !== history) return // It was renamed.
      // The edits that were never saved are gone.
      history.changes.length = savedCount(history)
      histories.delete(uri)
      moved.emit(uri)
    })
  }

  function addSavedText(uri: string, versionId = Number.POSITIVE_INFINITY) {
    const history = histories.get(uri)
    const model = monaco.editor.getModels().find((open) => open.uri.toString() === uri)
    // Until its lines move, the document has only one text that matters.
    if (!history || !model || history.changes.length === 0) return
    const changeCount = countChanges(history, versionId)
    history.savedTexts.push({ hash: documents.diskHash(model), changeCount })
    moved.emit(uri)
  }

  function countChanges({ changes }: History, versionId: number) {
    return changes.filter((change) => change.versionId <= versionId).length
  }
}
