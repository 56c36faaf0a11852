import { sameName } from '@tarn-forge/common/model-rules'
import type { ElementFilter, IndexElementRow } from '@tarn-forge/metadata-index/rows'

type FindElements = (filter: ElementFilter) => Promise<IndexElementRow[]>

/** Returns the element that already has the name. Names are unique per element type over all packages. */
export async function findNamesake(
  findElements: FindElements,
  type: string,
  name: string,
): Promise<IndexElementRow | undefined> {
  // An exact match is listed first. Without an index, only files in the same folder can be recognized.
  const [found] = await findElements({ search: name, type, limit: 1 }).catch(() => [])
  return found && sameName(found.name, name) ? found : undefined
}

/** Throws if a file other than `relPath` has an element of this type and name. */
export async function checkNameIsFree(
  findElements: FindElements,
  { type, name, relPath }: { type: string; name: string; relPath: string },
): Promise<void> {
  const namesake = await findNamesake(findElements, type, name)
  // The index may still list a file that has just been deleted.
  if (namesake && !sameName(namesake.file_path, relPath.replaceAll('\\', '/')))
    throw new Error(takenNameMessage(namesake))
}

export function takenNameMessage({ type, name, model }: IndexElementRow): string {
  return `${type} "${name}" already exists in model "${model}"; names are unique over all models`
}
