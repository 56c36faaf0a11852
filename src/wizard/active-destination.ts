import { findModel, modelFolder } from '@tarn-forge/common/model-rules'
import { bridge } from '../bridge'
import { activeModelNote } from '../scaffold/active-model-note'

export interface ActiveDestination {
  model: string
  module: string
  note: string
}

/** Returns the folders of the active model, or undefined if there is none. */
export async function readActiveDestination(): Promise<ActiveDestination | undefined> {
  const anchor = await bridge.activeModel.get()
  const { activeModel } = anchor
  if (!activeModel) return undefined
  const record = findModel((await bridge.models.list()).models, activeModel)
  const model = record?.packageFolder ?? activeModel
  const module = (record && modelFolder(record, model)) || activeModel
  return { model, module, note: activeModelNote(anchor) }
}
