import { findModel, ownModels } from '@tarn-forge/common/model-rules'
import type { ModelRecord } from '../../host/models/channels'
import { bridge } from '../bridge'

/** Returns the model that a dialog starts on: the given one, else the active one, else one of the developer's own. */
export async function findStartingModel(
  models: readonly ModelRecord[],
  preselected: string,
): Promise<ModelRecord | undefined> {
  const given = findModel(models, preselected)
  if (given) return given
  const anchor = await bridge.activeModel.get().catch(() => null)
  return findModel(models, anchor?.activeModel ?? '') ?? ownModels(models)[0]
}
