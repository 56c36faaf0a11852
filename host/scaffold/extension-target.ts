// Finds the element that an extension refers to, and its methods with those that it inherits.
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import { parseExtendsTarget, readMethodHeader } from '@tarn-forge/metadata-index/xpp-header'
import { readMetadata } from '@tarn-forge/xml-metadata/metadata-record'
import { isNode, textOf } from '@tarn-forge/xml-metadata/object-tree'
import type { AotService } from '../aot/aot-service'
import { resolveElementPath } from '../designer/element-paths'
import { readTextFile } from '../disk/text-file'

export interface TargetMethod {
  name: string
  declaredBy: string
  /** Such as `public static void main(Args _args)`; null for text that isn't a method. */
  signature: string | null
  modifiers: string[]
  /** Each as written, such as `Hookable(false)`. */
  attributes: string[]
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
  aotIndexRequest: AotService['aotIndexRequest'],
  root: string,
  target: IndexElementRow,
): Promise<TargetCode> {
  const code: TargetCode = { declaration: '', methods: [], isComplete: false }
  let element: IndexElementRow | null = target
  for (let depth = 0; element && depth < MAX_ANCESTORS; depth++) {
    const { type, name }: IndexElementRow = element
    const record = readMetadata(await readTextFile(resolveElementPath(root, element.file_path)))
    if (depth === 0) code.declaration = record.declaration ?? ''
    for (const method of record.methods ?? []) {
      const { modifiers, ...header } = readMethodHeader(method.source)
      code.methods.push({
        ...header,
        name: method.name,
        declaredBy: name,
        modifiers: modifiers.toLowerCase().split(' '),
      })
    }
    const value = record.raw?.[type]
    const parent: string | null | false =
      type === 'AxClass'
        ? parseExtendsTarget(record.declaration ?? '')
        : isNode(value) && textOf(value.Extends)
    if (!parent) {
      code.isComplete = true
      break
    }
    element = (await aotIndexRequest('lookup', { queries: [{ name: parent, type }] })).elements[0] ?? null
  }
  return code
}
