import { canonicalFileUriKey } from '@tarn-forge/common/canonical-file-uri'
import { mergeTexts } from '@tarn-forge/common/merge-texts'
import { textHash } from '@tarn-forge/common/text-hash'
import type { WrittenChange } from '../../host/files/channels'
import { bridge } from '../bridge'
import type { TextModel } from '../editor/editor-types'
import type { Documents } from './documents'
import { replaceText } from './replace-text'

/**
 * Adds what a designer or another window writes into a file to the unsaved text of its open tabs, which can then still be
 * saved.
 */
export function mergeWrittenChanges(documents: Documents): void {
  bridge.files.onWritten(({ uri, ...change }) => {
    for (const model of documents.dirtyModels())
      if (canonicalFileUriKey(model.uri.toString()) === canonicalFileUriKey(uri))
        mergeFileChange(documents, model, change)
  })
}

/** Adds a change of the document's file to its unsaved text. Returns false if both change the same lines. */
export function mergeFileChange(
  documents: Documents,
  model: TextModel,
  { oldText, newText }: Omit<WrittenChange, 'uri'>,
): boolean {
  const merged = mergeTexts(oldText, newText, model.getValue())
  if (merged === undefined) return false
  replaceText(model, merged)
  documents.acceptDiskChange(model, { oldHash: textHash(oldText), newHash: textHash(newText) })
  return true
}
