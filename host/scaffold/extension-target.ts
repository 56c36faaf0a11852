import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import type { ExtensionTargetKind } from '@tarn-forge/scaffolding'
import type { AotService } from '../aot/aot-service'

export interface ExtensionTarget extends IndexElementRow {
  kind: ExtensionTargetKind
}

/** In order of precedence among elements that share a name. X++ treats views, maps and entities as tables. */
const KIND_BY_TYPE = new Map<string, ExtensionTargetKind>([
  ['AxClass', 'class'],
  ['AxTable', 'table'],
  ['AxView', 'table'],
  ['AxMap', 'table'],
  ['AxDataEntityView', 'table'],
  ['AxForm', 'form'],
])

/** Returns the element that an extension of this name refers to. Rejects while the index isn't ready. */
export async function findExtensionTarget(
  aotIndexRequest: AotService['aotIndexRequest'],
  name: string,
): Promise<ExtensionTarget | null> {
  const queries = [...KIND_BY_TYPE.keys(), undefined].map((type) => ({ name, type }))
  const { elements } = await aotIndexRequest('lookup', { queries })
  const element = elements.find((match) => match !== null)
  return element ? { ...element, kind: KIND_BY_TYPE.get(element.type) ?? 'class' } : null
}
