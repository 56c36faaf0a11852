import { createKeyedDebounce } from '@tarn-forge/common/debounce'
import type { TextModel } from '../editor/editor-types'
import { fileBaseName } from '../editor/file-uri'
import type { WindowSettings } from '../workbench/window-settings'
import { type Documents, hasFile } from './documents'
import { type Saving, showSaveFailure } from './saving'

const AUTO_SAVE_DELAY_MS = 1000

/** While Auto Save is on, saves each edited file after a debounce. Untitled documents are skipped. */
export function startAutoSave(documents: Documents, { consent }: Saving, settings: WindowSettings): void {
  let isOn = false
  const debounce = createKeyedDebounce(save, AUTO_SAVE_DELAY_MS)
  /** Documents whose save failure has been reported. It is reported only once until a save succeeds. */
  const reportedFailures = new Set<string>()

  documents.onDidChangeDirty((uri, dirty) => !dirty && reportedFailures.delete(uri))
  documents.onDidEdit(scheduleSave)
  settings.follow(['autoSave'], ({ autoSave }) => {
    isOn = autoSave === true
    documents.dirtyModels().forEach(scheduleSave)
  })

  function scheduleSave(model: TextModel) {
    if (isOn && hasFile(model)) debounce.schedule(model)
  }

  function save(model: TextModel) {
    if (model.isDisposed()) return
    const uri = model.uri.toString()
    if (!isOn || !documents.isUriDirty(uri)) return
    const name = fileBaseName(model.uri.path)
    const saveIfAllowed = async () => {
      if (!(await consent.mayWrite(uri, name, false))) return
      if (!model.isDisposed() && documents.isUriDirty(uri)) await documents.saveEditorModel(model)
    }
    saveIfAllowed().catch((error) => {
      if (!reportedFailures.has(uri)) showSaveFailure(name, error)
      reportedFailures.add(uri)
    })
  }
}
