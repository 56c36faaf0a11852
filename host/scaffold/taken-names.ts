import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { findModel, includesName } from '@tarn-forge/common/model-rules'
import { findElementNameProblem, shareNames } from '@tarn-forge/common/xpp-names'
import { isMicrosoftModel } from '@tarn-forge/metadata-index/models'
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import type { AotService } from '../aot/aot-service'
import { extensibleModels } from './extension-target'

type Aot = Pick<AotService, 'getAotRoot' | 'aotIndexRequest'>

export interface NewName {
  type: string
  name: string
  /** The model that gets the element. Without it, the elements of all models count. */
  model?: string
}

export type FindNamesake = (wanted: NewName) => Promise<IndexElementRow | undefined>

/** Returns the element because of which the name can't be used, if there is one. */
export async function findNamesake(
  { getAotRoot, aotIndexRequest }: Aot,
  { type, name, model }: NewName,
): Promise<IndexElementRow | undefined> {
  // Without an index, only files in the same folder can be recognized.
  const found = await aotIndexRequest('findElements', { name }).catch(() => [])
  for (const element of found) {
    if (!shareNames(element.type, type)) continue
    // The index can still list an element that was renamed or deleted a moment ago.
    if (!existsSync(resolve(getAotRoot(), element.file_path))) continue
    if (!model || (await areUsedTogether(aotIndexRequest, model, element.model))) return element
  }
  return undefined
}

/**
 * Whether some model can use the elements of both, so that they can't have the same name. Variants for
 * different customers can be side by side in one folder. Microsoft's models are always installed.
 */
export async function areUsedTogether(
  aotIndexRequest: Aot['aotIndexRequest'],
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

/** Throws if the name doesn't fit the type, or if another element keeps the new one from getting it. */
export async function checkNewName(find: FindNamesake, wanted: NewName): Promise<void> {
  const problem = findElementNameProblem(wanted.type, wanted.name)
  if (problem) throw new Error(`the name "${wanted.name}" ${problem}`)
  const namesake = await find(wanted)
  if (namesake) throw new Error(takenNameMessage(namesake))
}

/** For an element of a model that isn't used together with the new one's, such as the variant for another customer. */
export function otherVariantMessage({ type, name, model }: Pick<IndexElementRow, 'type' | 'name' | 'model'>) {
  return `${type} "${name}" also exists in model "${model}"; the two can't be installed in one environment`
}

export function takenNameMessage({
  type,
  name,
  model,
}: Pick<IndexElementRow, 'type' | 'name' | 'model'>): string {
  return `${type} "${name}" already exists in model "${model}"; names are unique over all models that are used together`
}
