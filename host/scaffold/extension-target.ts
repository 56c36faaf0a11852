// Finds the element that an extension refers to, and its methods with those that it inherits.
import { join } from 'node:path'
import { findModel, moduleOf, sameName } from '@tarn-forge/common/model-rules'
import { isMicrosoftModel, modelReferenceClosure } from '@tarn-forge/metadata-index/models'
import type { IndexElementRow, IndexModelRow } from '@tarn-forge/metadata-index/rows'
import type { AotService } from '../aot/aot-service'
import type { ModelGraphReply } from '../aot/index-protocol'
import { resolveElementPath } from '../designer/element-paths'
import { readTextFile } from '../disk/text-file'
import type { HostContext } from '../host-context'
import type { ElementCode, ElementMethod } from './element-code'

export interface TargetMethod extends ElementMethod {
  declaredBy: string
  /** Whether the extension can't use what is internal there. */
  isForeign?: boolean
}

export interface TargetCode {
  /** The header of the class, with its attributes. */
  declaration: string
  /** Whether the extension can't use what is internal to the element's package. */
  isForeign?: boolean
  /** The element's own methods come before those of its ancestors. */
  methods: TargetMethod[]
  /** False if an ancestor isn't in the index, so that the element can have further methods. */
  isComplete: boolean
}

/** Ends the search for inherited methods if elements extend each other in a cycle. */
const MAX_ANCESTORS = 50

/**
 * Returns the element of this name: one of the first of `types` that has it, or else one of any type. If several models
 * have one, it is that of `model`, or else of a model that it can extend. Rejects while the index isn't ready.
 */
export async function findExtensionTarget(
  ...args: Parameters<typeof findExtensionTargets>
): Promise<IndexElementRow | null> {
  return (await findExtensionTargets(...args))[0] ?? null
}

/** Like `findExtensionTarget`, but returns one element for each of `types`, in their order. */
export async function findExtensionTargets(
  aotIndexRequest: AotService['aotIndexRequest'],
  name: string,
  types: readonly string[] = [],
  model = '',
): Promise<IndexElementRow[]> {
  const found = await aotIndexRequest('findElements', { name })
  const isAmbiguous = model !== '' && found.length > 1
  const visible = isAmbiguous ? extensibleModels(await aotIndexRequest('modelGraph'), model) : []
  function distance(element: IndexElementRow) {
    const index = visible.findIndex((other) => sameName(other, element.model))
    return index < 0 ? visible.length : index
  }
  const ranked = found.toSorted((a, b) => distance(a) - distance(b))
  const targets = types.flatMap((type) => ranked.find((row) => sameName(row.type, type)) ?? [])
  return targets.length > 0 ? targets : ranked.slice(0, 1)
}

/** Returns the model itself, then the others whose elements it can use. A module has the references of all its models. */
export function extensibleModels({ models, references }: ModelGraphReply, name: string): string[] {
  const row = findModel(models, name)
  // A module needs no reference to itself.
  const siblings = row ? models.filter((model) => sameName(moduleOf(model), moduleOf(row))) : []
  const inModule = [name, ...siblings.map((model) => model.name)]
  return [...inModule, ...inModule.flatMap((model) => modelReferenceClosure(references, model))]
}

/** Reads the code of an element for an extension in `model`, if that is known. */
export async function readTargetCode(
  { aotIndexRequest, runTextTask }: Pick<AotService, 'aotIndexRequest'> & Pick<HostContext, 'runTextTask'>,
  root: string,
  target: IndexElementRow,
  extendingModel = '',
): Promise<TargetCode> {
  const code: TargetCode = { declaration: '', methods: [], isComplete: false }
  const { models } = await aotIndexRequest('modelGraph')
  let element: IndexElementRow | null = target
  for (let depth = 0; element && depth < MAX_ANCESTORS; depth++) {
    const { type, name, model }: IndexElementRow = element
    const xml = await readTextFile(resolveElementPath(root, element.file_path))
    const { declaration, methods, parent }: ElementCode = await runTextTask('readElementCode', xml, type)
    const isForeign = !(await canUseInternals(root, models, extendingModel, model))
    if (depth === 0) Object.assign(code, { declaration, isForeign })
    for (const method of methods) code.methods.push({ ...method, declaredBy: name, isForeign })
    if (!parent) {
      code.isComplete = true
      break
    }
    element = await findExtensionTarget(aotIndexRequest, parent, [type], model)
  }
  return code
}

/** Only the same package can use what is internal, and those that the descriptor of the declaring model names. */
async function canUseInternals(
  root: string,
  models: readonly IndexModelRow[],
  user: string,
  declaring: string,
): Promise<boolean> {
  const [own, other] = [findModel(models, user), findModel(models, declaring)]
  if (!other) return true
  // The user's elements never go into Microsoft's models.
  if (!own) return !isMicrosoftModel(other.name, other.publisher)
  if (sameName(moduleOf(own), moduleOf(other))) return true
  const descriptor = await readTextFile(join(root, other.descriptor_path)).catch(() => '')
  const friends = /<InternalsVisibleTo[\s>][\s\S]*?(?:<\/InternalsVisibleTo>|$)/.exec(descriptor)?.[0] ?? ''
  return [...friends.matchAll(/>([^<>]+)</g)].some(([, name = '']) => sameName(name.trim(), moduleOf(own)))
}
