// Finds the element that an extension refers to, and its methods with those that it inherits.
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import type { AotService } from '../aot/aot-service'
import { resolveElementPath } from '../designer/element-paths'
import { readTextFile } from '../disk/text-file'
import type { HostContext } from '../host-context'
import type { ElementCode, ElementMethod } from './element-code'

export interface TargetMethod extends ElementMethod {
  declaredBy: string
}

export interface TargetCode {
  /** The header of the class, with its attributes. */
  declaration: string
  /** The element's own methods come before those of its ancestors. */
  methods: TargetMethod[]
  /** False if an ancestor isn't in the index, so that the element can have further methods. */
  isComplete: boolean
}

/** Ends the search for inherited methods if elements extend each other in a cycle. */
const MAX_ANCESTORS = 50

/**
 * Returns the element of this name: one of the first of `types` that has it, or else one of any type. Rejects while
 * the index isn't ready.
 */
export async function findExtensionTarget(
  aotIndexRequest: AotService['aotIndexRequest'],
  name: string,
  types: readonly string[] = [],
): Promise<IndexElementRow | null> {
  const queries = [...types, undefined].map((type) => ({ name, type }))
  const { elements } = await aotIndexRequest('lookup', { queries })
  return elements.find((element) => element !== null) ?? null
}

export async function readTargetCode(
  { aotIndexRequest, runTextTask }: Pick<AotService, 'aotIndexRequest'> & Pick<HostContext, 'runTextTask'>,
  root: string,
  target: IndexElementRow,
): Promise<TargetCode> {
  const code: TargetCode = { declaration: '', methods: [], isComplete: false }
  let element: IndexElementRow | null = target
  for (let depth = 0; element && depth < MAX_ANCESTORS; depth++) {
    const { type, name }: IndexElementRow = element
    const xml = await readTextFile(resolveElementPath(root, element.file_path))
    const { declaration, methods, parent }: ElementCode = await runTextTask('readElementCode', xml, type)
    if (depth === 0) code.declaration = declaration
    for (const method of methods) code.methods.push({ ...method, declaredBy: name })
    if (!parent) {
      code.isComplete = true
      break
    }
    element = (await aotIndexRequest('lookup', { queries: [{ name: parent, type }] })).elements[0] ?? null
  }
  return code
}
