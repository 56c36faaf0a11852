import { ITextModelService } from 'monaco-editor/editor/common/services/resolverService.js'
import { StandaloneServices } from 'monaco-editor/editor/standalone/browser/standaloneServices.js'
import type * as Monaco from 'monaco-editor/editor.js'
import { ILabelService } from 'monaco-editor/platform/label/common/label.js'
import { IStorageService } from 'monaco-editor/platform/storage/common/storage.js'
import type { TextModel } from '../editor/editor-types'

interface FilePreviewHost {
  /** Fails when there is no such file. */
  readFile(uri: string): Promise<{ text: string; languageId: string }>
  /** Whether a tab shows the document; its text then belongs to the tab. */
  isOpen(uri: string): boolean
}

/**
 * Lets the code editor show the code of files that no tab has open: in the list of references, in a peek, and
 * below a link. By itself it finds open documents only.
 */
export function provideFilePreviews({ editor }: typeof Monaco, host: FilePreviewHost): void {
  /** The documents made here, each with the number of places that show it. */
  const previews = new Map<TextModel, number>()
  const isPreview = (model: TextModel | null) =>
    model !== null && previews.has(model) && !host.isOpen(model.uri.toString())

  StandaloneServices.get(ITextModelService).createModelReference = async (resource) => {
    const textEditorModel = editor.getModel(resource) ?? (await readPreview(resource).catch(() => null))
    const places = textEditorModel && previews.get(textEditorModel)
    if (!textEditorModel || places === undefined) return { object: { textEditorModel }, dispose() {} }
    previews.set(textEditorModel, places! + 1)
    return { object: { textEditorModel }, dispose: () => leave(textEditorModel) }
  }

  async function readPreview(resource: Monaco.Uri): Promise<TextModel> {
    const { text, languageId } = await host.readFile(resource.toString())
    // Somebody else may have opened it meanwhile.
    const open = editor.getModel(resource)
    if (open) return open
    const model = editor.createModel(text, languageId, resource)
    previews.set(model, 0)
    return model
  }

  function leave(model: TextModel) {
    const places = previews.get(model)! - 1
    if (places > 0) {
      previews.set(model, places)
      return
    }
    if (isPreview(model)) model.dispose()
    previews.delete(model)
  }

  // More room for the list than the code editor gives it.
  const layout = JSON.stringify({ ratio: 0.6, heightInLines: 16 })
  StandaloneServices.get(IStorageService).store('peekViewLayout', layout, 0, 0)

  // Beside a file's name there is little room, and elements of several types share their names.
  const labels = StandaloneServices.get(ILabelService)
  const wholePath = labels.getUriLabel.bind(labels)
  labels.getUriLabel = (resource) => elementFolderLabel(resource.path) ?? wholePath(resource)

  // Nobody would save what is typed into a preview.
  editor.onDidCreateEditor((created) => {
    created.onDidChangeModel(() => {
      const readOnly = isPreview(created.getModel())
      if (created.getOption(editor.EditorOption.readOnly) === readOnly) return
      created.updateOptions({ readOnly, readOnlyMessage: { value: 'Open the file to edit it' } })
    })
  })
}

/** "AxClass · FleetModel" for the folder of a model's classes. */
function elementFolderLabel(path: string): string | undefined {
  const [, model, type] = /([^/]+)\/(Ax\w+)$/.exec(path) ?? []
  return type && `${type} · ${model}`
}
