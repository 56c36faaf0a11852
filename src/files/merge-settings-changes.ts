import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { textHash } from '@tarn-forge/common/text-hash'
import { bridge } from '../bridge'
import type { TextModel } from '../editor/editor-types'
import { fileUriToPath, pathToFileUri } from '../editor/file-uri'
import type { Documents } from './documents'
import { mergeFileChange } from './merge-file-change'

/** The text of the file that the unsaved edits are based on. */
interface Base {
  model: TextModel
  text: string
}

/**
 * Adds what the program writes into its settings file to the unsaved text of an open tab. Otherwise the next save of
 * the tab would fail. A change of the same lines stays a conflict.
 */
export function mergeSettingsChanges(documents: Documents): void {
  let base: Base | undefined

  documents.onDidChangeDirty((uri, dirty) => {
    if (!uri.endsWith('/settings.json')) return
    base = undefined
    if (dirty) rememberBase(uri).catch(reportUnexpected)
  })
  bridge.fsops.onChanged(() => {
    if (base) merge(base).catch(reportUnexpected)
  })

  async function rememberBase(uri: string) {
    const { path } = await bridge.settings.get()
    const documentPath = await bridge.files.documentPath(path, [fileUriToPath(uri)!])
    const model = documents.dirtyModels().find((dirty) => dirty.uri.toString() === uri)
    if (!model || pathToFileUri(documentPath) !== uri) return
    const text = await bridge.files.read(path)
    if (text !== null && textHash(text) === documents.diskHash(model)) base = { model, text }
  }

  async function merge(current: Base) {
    const { model, text: oldText } = current
    const oldHash = textHash(oldText)
    const newText = await bridge.files.read(fileUriToPath(model.uri.toString())!, oldHash)
    // The document may have been saved, closed or merged meanwhile.
    if (newText === null || newText === oldText || base !== current) return
    if (mergeFileChange(documents, model, { oldText, newText })) base = { model, text: newText }
  }
}
