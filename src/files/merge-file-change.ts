import { canonicalFileUriKey } from '@tarn-forge/common/canonical-file-uri'
import { bridge } from '../bridge'
import type { Documents } from './documents'

/**
 * Adds what a designer or another window writes into a file to the unsaved text of its open tabs, before the next save
 * can fail because of it.
 */
export function mergeWrittenChanges(documents: Documents): void {
  bridge.files.onWritten(({ uri, oldText, newText }) => {
    for (const model of documents.dirtyModels())
      if (canonicalFileUriKey(model.uri.toString()) === canonicalFileUriKey(uri))
        documents.mergeDiskChange(model, oldText, newText)
  })
}
