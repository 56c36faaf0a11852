import { createKeyedDebounce } from '@tarn-forge/common/debounce'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import type { TextModel } from '../editor/editor-types'
import { fileBaseName } from '../editor/file-uri'
import { type Documents, hasFile } from './documents'
import { showSaveFailure } from './saving'

const AUTO_SAVE_DELAY_MS = 1000

/** While Auto Save is on, writes each changed file when its user pauses. New documents keep waiting for a name. */
export function startAutoSave(documents: Documents): void {
  let isOn = false
  const debounce = createKeyedDebounce(save, AUTO_SAVE_DELAY_MS)
  /** Documents whose failure the user knows of; one message is enough until they can be saved again. */
  const complained = new Set<string>()

  bridge.files.onAutoSaveChanged(turn)
  bridge.files.autoSave().then(turn, reportUnexpected)
  documents.onDidChangeDirty((uri, dirty) => !dirty && complained.delete(uri))
  documents.onDidEdit(saveSoon)

  function turn(on: boolean) {
    isOn = on
    documents.dirtyModels().forEach(saveSoon)
  }

  function saveSoon(model: TextModel) {
    if (isOn && hasFile(model)) debounce.schedule(model)
  }

  function save(model: TextModel) {
    if (model.isDisposed()) return
    const uri = model.uri.toString()
    // Whoever removed the file doesn't want it back without a word.
    if (!isOn || !documents.isUriDirty(uri) || documents.isDeleted(model)) return
    documents.saveEditorModel(model).catch((error) => {
      if (!complained.has(uri)) showSaveFailure(fileBaseName(model.uri.path), error)
      complained.add(uri)
    })
  }
}
