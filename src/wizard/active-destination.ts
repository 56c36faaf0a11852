import { findModel, modelFolder, ownModels } from '@tarn-forge/common/model-rules'
import type { ModelRecord } from '../../host/models/channels'
import { bridge } from '../bridge'
import { activeModelNote } from '../scaffold/active-model-note'

export interface ActiveDestination {
  model: string
  module: string
  /** The reason why the model is proposed; absent for the only one that could be. */
  note?: string
}

/**
 * Returns the folders of the active model or, without one, of the developer's only own model. Returns undefined
 * if the user has to choose.
 */
export async function readActiveDestination(): Promise<ActiveDestination | undefined> {
  const [anchor, { models }] = await Promise.all([bridge.activeModel.get(), bridge.models.list()])
  const { activeModel } = anchor
  if (activeModel) return { ...foldersOf(activeModel, models), note: activeModelNote(anchor) }
  const [only, ...others] = ownModels(models)
  return only && others.length === 0 ? foldersOf(only.name, models) : undefined
}

function foldersOf(name: string, models: ModelRecord[]) {
  const record = findModel(models, name)
  const model = record?.packageFolder ?? name
  return { model, module: (record && modelFolder(record, model)) || name }
}
