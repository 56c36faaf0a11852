import { stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { type IpcResult, type Result, refuse } from '@tarn-forge/common/ipc-result'
import { isMissing } from '@tarn-forge/common/is-missing'
import { sameName } from '@tarn-forge/common/model-rules'
import { isMicrosoftModel } from '@tarn-forge/metadata-index/models'
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import { isInside } from '../../disk/inside'
import { isReadOnly } from '../../disk/regular-file'
import { readModel } from '../../models/descriptors'
import type { ElementDeleteRequest } from '../channels'

export interface GateDependencies {
  /** "" while there is no metadata root. */
  aotRoot(): string
  /** Resolves to the elements of this name in all models, or to none if the index is not ready. */
  findElements(name: string): Promise<IndexElementRow[]>
  /** Returns why elements can't be changed at all in the current environment. */
  mutationUnavailable(): string | undefined
}

export interface GatedElement {
  root: string
  element: IndexElementRow
  /** Whether it is the only element of its type and name in all models. */
  isUnique: boolean
  /** The index's path of the element's file, with "/". */
  relPath: string
  absPath: string
}

/** Finds an element's file and checks that it may be renamed or deleted. */
export async function resolveAndGate(
  deps: GateDependencies,
  request: ElementDeleteRequest,
): Promise<Exclude<IpcResult<GatedElement>, { canceled: true }>> {
  const unavailable = deps.mutationUnavailable()
  if (unavailable) return refuse(unavailable)
  const root = deps.aotRoot()
  if (!root.trim()) return refuse('no AOT root is configured — open an AOT folder first')

  const found = chooseElement(request, await deps.findElements(request.name))
  if (!found.ok) return found
  const { element, isUnique } = found
  const { name } = element

  const relPath = element.file_path.replaceAll('\\', '/')
  const absPath = resolveInsideAotRoot(root, relPath)
  if (!absPath) {
    return refuse(
      `the index path "${relPath}" does not stay inside the AOT root — containment could not be proven; the file was left untouched`,
    )
  }

  const publisher = (await readModel(root, element.model))?.publisher ?? null
  if (isMicrosoftModel(element.model, publisher)) {
    return refuse(
      `"${name}" belongs to the Microsoft model "${element.model}" (publisher ${publisher || '(unknown — Application* prefix)'}) — Microsoft elements are read-only in Tarnforge`,
    )
  }

  try {
    if (isReadOnly(await stat(absPath)))
      return refuse(`the element file is read-only: ${relPath} — the file was left untouched`)
  } catch (error) {
    if (isMissing(error)) return refuse(`element file not found on disk: ${relPath}`)
    throw error
  }
  return { ok: true, root, element, isUnique, relPath, absPath }
}

/** Models can have elements of the same type and name, such as variants for different customers. */
function chooseElement(
  { name, axType, model }: ElementDeleteRequest,
  namesakes: IndexElementRow[],
): Result<Pick<GatedElement, 'element' | 'isUnique'>> {
  const isOfType = ({ type }: IndexElementRow) => sameName(type, axType)
  const inModel = model ? namesakes.filter((row) => sameName(row.model, model)) : namesakes
  const [element, other] = inModel.filter(isOfType)
  if (element && other) {
    return refuse(
      `${element.file_path} and ${other.file_path} both are the ${axType} "${name}" — the files were left untouched`,
    )
  }
  if (element) return { ok: true, element, isUnique: namesakes.filter(isOfType).length === 1 }
  const [namesake] = inModel.length > 0 ? inModel : namesakes
  if (!namesake) {
    return refuse(
      `element "${name}" is unresolved — it was not found in the metadata index (the index may still be building); the file was left untouched`,
    )
  }
  const difference =
    inModel.length > 0
      ? `is a ${namesake.type}, not a ${axType}`
      : `belongs to model "${namesake.model}", not to "${model}"`
  return refuse(`"${name}" ${difference} — the file was left untouched`)
}

/** Returns the absolute path, or null if it could be outside the root. Linked package folders count as inside. */
export function resolveInsideAotRoot(root: string, relPath: string): string | null {
  if (!relPath.trim() || relPath.includes('..')) return null
  const absPath = resolve(root, relPath)
  return isInside(root, absPath) ? absPath : null
}
