import { messageOf, type Refusal, refuse } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { ModelRecord } from '../../host/models/channels'
import { bridge } from '../bridge'
import type { Dialog } from '../widgets/dialog-frame'
import { createSelectField, setOptions } from '../widgets/fields'
import { type DialogOptions, openModalDialog } from '../widgets/modal-dialog'
import { findStartingModel } from './starting-model'

/** Opens the frame of Create, Update and Delete Model. They share one overlay, so each replaces the other. */
export function openModelDialog(
  boxId: string,
  options: Pick<DialogOptions, 'title' | 'content' | 'buttons' | 'submitOnEnter' | 'hasEntries'>,
): Dialog {
  return openModalDialog({
    id: 'model-tarnforge-overlay',
    ids: { box: boxId },
    ...options,
  })
}

/**
 * Starts the request at once, so that the host scans while the dialog is being built. The returned function resolves
 * to the installed models, or to null after showing the failure in the status line.
 */
export function requestModelList(): (dialog: Dialog) => Promise<ModelRecord[] | null> {
  const request = bridge.models.list().catch(ipcFailure('models unavailable'))
  return async ({ status }) => {
    const result = await request
    if (result.ok) return result.models
    status.showError(result.reason)
    return null
  }
}

/** Returns a rejection handler that logs the error and turns it into a refusal with its reason. */
export function ipcFailure(what: string) {
  return (error: unknown): Refusal => {
    reportUnexpected(error)
    return refuse(`${what}: ${messageOf(error)}`)
  }
}

interface PickerOptions {
  isOffered(model: ModelRecord): boolean
  labelOf?(model: ModelRecord): string
}

/** A drop-down of the models that can be changed. */
export function createCustomModelPicker(
  id: string,
  { isOffered, labelOf = ({ name }) => name }: PickerOptions,
) {
  const loadModelList = requestModelList()
  const { element, control } = createSelectField('Model', [{ value: '', label: 'loading models…' }], { id })
  return {
    element,
    control,
    /** Returns all installed models, or null if there is none to pick; the status line then has the reason. */
    async load(dialog: Dialog, preselected: string): Promise<ModelRecord[] | null> {
      const models = await loadModelList(dialog)
      const custom = models?.filter(isOffered) ?? []
      const options = custom.map((model) => ({ value: model.name, label: labelOf(model) }))
      setOptions(control, options, (await findStartingModel(custom, preselected))?.name)
      if (custom.length > 0) return models
      if (models) dialog.status.showError('no custom models under the AOT root')
      return null
    },
  }
}
