import { findModel, includesName, sameName } from '@tarn-forge/common/model-rules'
import { isMicrosoftModel } from '@tarn-forge/metadata-index/models'
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import type { AotService } from '../aot/aot-service'
import { extensibleModels } from './extension-target'

type IndexRequest = AotService['aotIndexRequest']

export interface NewName {
  type: string
  name: string
  /** The model that gets the element; "" if it isn't known yet. */
  model: string
}

export type FindNamesake = (wanted: NewName) => Promise<IndexElementRow | undefined>

/** Returns the element because of which the name can't be used, if there is one. */
export async function findNamesake(
  aotIndexRequest: IndexRequest,
  { type, name, model }: NewName,
): Promise<IndexElementRow | undefined> {
  // Without an index, only files in the same folder can be recognized.
  const found = await aotIndexRequest('findElements', { name }).catch(() => [])
  for (const element of found) {
    if (!sameName(element.type, type)) continue
    if (!model || (await areUsedTogether(aotIndexRequest, model, element.model))) return element
  }
  return undefined
}

/**
 * Whether some model can use the elements of both, so that two of a type can't have the same name. Variants for
 * different customers can be side by side in one folder. Microsoft's models are always installed.
 */
export async function areUsedTogether(
  aotIndexRequest: IndexRequest,
  model: string,
  other: string,
): Promise<boolean> {
  const graph = await aotIndexRequest('modelGraph')
  return (
    !graph.ready ||
    // A folder can have another name than its model.
    !findModel(graph.models, model) ||
    isMicrosoftModel(other, findModel(graph.models, other)?.publisher ?? null) ||
    graph.models.some(({ name }) => {
      const usable = extensibleModels(graph, name)
      return includesName(usable, model) && includesName(usable, other)
    })
  )
}

/** Throws if a file other than `relPath` keeps the element from getting this name. */
export async function checkNameIsFree(
  find: FindNamesake,
  { relPath, ...wanted }: NewName & { relPath: string },
): Promise<void> {
  const namesake = await find(wanted)
  // The index may still list a file that has just been deleted.
  if (namesake && !sameName(namesake.file_path, relPath.replaceAll('\\', '/')))
    throw new Error(takenNameMessage(namesake))
}

export function takenNameMessage({ type, name, model }: IndexElementRow): string {
  return `${type} "${name}" already exists in model "${model}"; names are unique over all models that are used together`
}
