import { ITextModelService } from 'monaco-editor/editor/common/services/resolverService.js'
import { StandaloneServices } from 'monaco-editor/editor/standalone/browser/standaloneServices.js'
import type * as Monaco from 'monaco-editor/editor.js'
import { ILabelService } from 'monaco-editor/platform/label/common/label.js'
import { IStorageService } from 'monaco-editor/platform/storage/common/storage.js'
import type { TextModel } from '../editor/editor-types'

interface FilePreviewHost {
  /** Rejects if the file doesn't exist. */
  readFile(uri: string): Promise<{ text: string; languageId: string }>
  /** Whether the document is open in a tab, which then owns its model. */
  isOpen(uri: string): boolean
}

/**
 * Lets Monaco preview files that aren't open, in the references list, peek views and Ctrl+hover.
 * By default it can only resolve existing models.
 */
export function provideFilePreviews({ editor }: typeof Monaco, host: FilePreviewHost): void {
  /** The models created for previews, with their reference counts. */
  const previews = new Map<TextModel, number>()

  StandaloneServices.get(ITextModelService).createModelReference = async (resource) => {
    const textEditorModel = editor.getModel(resource) ?? (await readPreview(resource).catch(() => null))
    const refCount = textEditorModel && previews.get(textEditorModel)
    if (!textEditorModel || refCount === undefined) return { object: { textEditorModel }, dispose() {} }
    previews.set(textEditorModel, refCount! + 1)
    return { object: { textEditorModel }, dispose: () => release(textEditorModel) }
  }

  async function readPreview(resource: Monaco.Uri): Promise<TextModel> {
    const { text, languageId } = await host.readFile(resource.toString())
    // The model may have been created while the file was being read.
    const open = editor.getModel(resource)
    if (open) return open
    const model = editor.createModel(text, languageId, resource)
    previews.set(model, 0)
    return model
  }

  function release(model: TextModel) {
    const refCount = previews.get(model)! - 1
    if (refCount > 0) {
      previews.set(model, refCount)
      return
    }
    if (!host.isOpen(model.uri.toString())) model.dispose()
    previews.delete(model)
  }

  // Give the references list more room than Monaco's default.
  const layout = JSON.stringify({ ratio: 0.6, heightInLines: 16 })
  StandaloneServices.get(IStorageService).store('peekViewLayout', layout, 0, 0)

  // Show type and model instead of the full path: space is tight, and names repeat across element types.
  const labels = StandaloneServices.get(ILabelService)
  const wholePath = labels.getUriLabel.bind(labels)
  labels.getUriLabel = (resource) => elementFolderLabel(resource.path) ?? wholePath(resource)

  // Previews are read-only: edits of a file that isn't open would never be saved, and Undo and Save would have to choose
  // between the preview and the document around it. An editor that is being created doesn't accept options yet.
  editor.onDidCreateEditor((created) => {
    created.onDidChangeModel(() => {
      const isPreview = created.getContainerDomNode().closest('.monaco-editor') !== null
      if (isPreview && !created.getOption(editor.EditorOption.readOnly))
        created.updateOptions({ readOnly: true, readOnlyMessage: { value: 'Open the file to edit it' } })
    })
  })
}

/** Returns a label such as "AxClass · FleetModel" for an element type folder. */
function elementFolderLabel(path: string): string | undefined {
  const [, model, type] = /([^/]+)\/(Ax\w+)$/.exec(path) ?? []
  return type && `${type} · ${model}`
}
