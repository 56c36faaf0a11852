import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { textHash } from '@tarn-forge/common/text-hash'
import type { TextReplacement, UnsavedText } from '../../host/files/channels'
import { bridge } from '../bridge'
import type { TextModel } from '../editor/editor-types'
import {
  fileBaseName,
  fileUriToPath,
  languageIdForFile,
  normalizeUri,
  pathToFileUri,
} from '../editor/file-uri'
import { showToast } from '../toast/toast'
import { type Documents, hasFile } from './documents'
import { sampleDocument } from './sample-document'
import type { SavingHost } from './saving'

const KEEP_DELAY_MS = 500
/** Large texts are sent less often: after one second for each million characters. */
const CHARACTERS_PER_MS = 1000
/** The host applies each edit to the whole text; from this number on, sending the text again is faster. */
const MAX_EDITS = 500

/** A text that the host has. */
interface KeptText {
  /** The edits that the host doesn't have yet, in the order in which they were made. */
  edits: TextReplacement[]
  stopListening(): void
}

/**
 * Hands every unsaved edit to the host, which keeps it until the document is saved or closed. If this page, its
 * browser or the host ends before that, the next page gets the text back from `restoreUnsavedText`.
 * Returns a function that sends what is still waiting.
 */
export function keepUnsavedText(documents: Documents): () => void {
  const waiting = new Map<TextModel, number>()
  const keptTexts = new Map<string, KeptText>()

  documents.onDidEdit((model) => {
    // Not restarted by the next edit, so that steady typing is kept too.
    if (waiting.has(model)) return
    const delay = Math.max(KEEP_DELAY_MS, model.getValueLength() / CHARACTERS_PER_MS)
    waiting.set(
      model,
      window.setTimeout(() => send(model), delay),
    )
  })
  documents.onDidChangeDirty((uri, dirty) => {
    if (dirty) return
    forget(uri)
    bridge.files.dropUnsaved(uri)
  })
  bridge.files.onUnsavedNotKept((reason) =>
    showToast(
      `unsaved text can't be kept on disk, and would be lost if Tarnforge crashed: ${reason}`,
      'error',
    ),
  )

  function forget(uri: string) {
    keptTexts.get(uri)?.stopListening()
    keptTexts.delete(uri)
  }

  function send(model: TextModel) {
    clearTimeout(waiting.get(model))
    waiting.delete(model)
    const uri = model.uri.toString()
    if (model.isDisposed() || !documents.isUriDirty(uri)) return
    const diskHash = hasFile(model) ? documents.diskHash(model) : undefined
    const kept = keptTexts.get(uri)
    if (kept && kept.edits.length < MAX_EDITS) {
      bridge.files.keepUnsaved({ uri, edits: kept.edits.splice(0), diskHash })
      return
    }
    forget(uri)
    const edits: TextReplacement[] = []
    const listener = model.onDidChangeContent(({ changes }) => {
      for (const { rangeOffset, rangeLength, text } of changes)
        edits.push({ offset: rangeOffset, length: rangeLength, text })
    })
    keptTexts.set(uri, { edits, stopListening: () => listener.dispose() })
    bridge.files.keepUnsaved({ uri, text: model.getValue(), diskHash })
  }

  return () => [...waiting.keys()].forEach(send)
}

/** Opens the text that an earlier page could not save as unsaved documents, and tells the user about it. */
export async function restoreUnsavedText(
  documents: Documents,
  { monaco, opener }: Pick<SavingHost, 'monaco' | 'opener'>,
): Promise<void> {
  const { texts, notices } = await bridge.files.recover()
  const names: string[] = []
  for (const unsaved of texts) {
    try {
      if (await restore(unsaved)) names.push(fileBaseName(monaco.Uri.parse(unsaved.uri).path))
    } catch (error) {
      reportUnexpected(error)
    }
  }
  const kind = notices.length > 0 ? 'error' : 'info'
  if (names.length > 0) notices.push(`Unsaved text is back in the editor: ${names.join(', ')}`)
  if (notices.length > 0) showToast(notices.join('\n'), kind)

  /** Returns false if the text has been saved after all. */
  async function restore({ uri: storedUri, text, diskHash }: UnsavedText): Promise<boolean> {
    const uri = await documentUri(storedUri)
    const name = fileBaseName(monaco.Uri.parse(uri).path)
    const saved = await readSaved(uri)
    if (textHash(saved) === textHash(text)) {
      bridge.files.dropUnsaved(storedUri)
      return false
    }
    const languageId = uri.startsWith('untitled:') ? 'xpp' : languageIdForFile(name)
    opener.openInTab(uri, name, saved, languageId, document.activeElement === document.body)
    const model = monaco.editor.getModel(monaco.Uri.parse(uri))!
    documents.restoreUnsaved(model, text, diskHash)
    if (uri !== normalizeUri(storedUri)) {
      bridge.files.keepUnsaved({ uri, text, diskHash })
      bridge.files.dropUnsaved(storedUri)
    }
    return true
  }

  /** Another metadata root may be open than when the text was typed, and lead to the same file. */
  async function documentUri(storedUri: string): Promise<string> {
    const uri = normalizeUri(storedUri)
    const path = uri === sampleDocument[0] ? null : fileUriToPath(uri)
    if (path === null) return uri
    const currentUri = pathToFileUri(await opener.documentPath(path))
    // Each unsaved text of the file needs a document of its own.
    return documents.isUriDirty(currentUri) ? uri : currentUri
  }
}

/** Returns the text without the unsaved edits; it is empty if the file is gone. */
async function readSaved(uri: string): Promise<string> {
  if (uri === sampleDocument[0]) return sampleDocument[2]
  const path = fileUriToPath(uri)
  return path === null ? '' : ((await bridge.files.read(path).catch(() => null)) ?? '')
}
