// Refuses what the platform's compiler would reject in a new or changed element, whoever writes it.
import { basename } from 'node:path'
import { CodedError } from '@tarn-forge/common/coded-error'
import { includesName, modelFolder, sameName } from '@tarn-forge/common/model-rules'
import type { ElementReference } from '@tarn-forge/xml-metadata/new-parts'
import { textOf } from '@tarn-forge/xml-metadata/object-tree'
import type { AotService } from '../aot/aot-service'
import type { ModelGraphReply } from '../aot/index-protocol'
import { metadataAccess } from '../designer/related-elements'
import { readFieldLists } from '../designer/table-fields'
import type { HostContext } from '../host-context'
import type { MissingReference, MissingReferenceCode } from './channels'
import { extensibleModels } from './extension-target'
import { areUsedTogether, checkNewName, findNamesake } from './taken-names'

export type CheckSources = Pick<AotService, 'getAotRoot' | 'aotIndexRequest'> &
  Pick<HostContext, 'runTextTask'>

export interface ElementChange {
  /** Relative to the metadata root. */
  relPath: string
  /** Null for a new element. */
  current: string | null
  proposed: string
}

export type CheckChange = (change: ElementChange) => Promise<void>

/**
 * Throws if a new element can't have its name, if a table gets a field that it has from an extension or an ancestor, or
 * the other way round, or if the element newly names one that its model can't use. What was there before isn't checked,
 * nor anything that needs an index while there is none.
 */
export async function checkChange(sources: CheckSources, change: ElementChange): Promise<void> {
  const { relPath, current, proposed } = change
  const [, folder = '', type = '', file = ''] = relPath.split(/[\\/]/)
  const name = file.replace(/\.xml$/i, '')
  if (current === null)
    await checkNewName((wanted) => findNamesake(sources, wanted), { type, name, model: folder })
  const { fields, references } = await sources.runTextTask('listNewParts', current, proposed)
  if (/^AxTable(Extension)?$/i.test(type)) await checkNewFields(sources, { name, model: folder, fields })
  const missing = await findMissingReference(sources.aotIndexRequest, relPath, references)
  if (missing) throw missingReferenceError(missing)
}

/** Returns the first of the elements that exists, but only in models that the one of the file doesn't reference. */
export async function findMissingReference(
  aotIndexRequest: AotService['aotIndexRequest'],
  relPath: string,
  references: readonly ElementReference[],
): Promise<MissingReference | undefined> {
  if (references.length === 0) return undefined
  const graph = await aotIndexRequest('modelGraph').catch(() => undefined)
  const model = graph?.ready && findModelOf(graph, relPath)
  if (!model) return undefined
  const usable = extensibleModels(graph, model)
  const missing = await Promise.all(
    references.map(async ({ name, types }) => {
      const named = await aotIndexRequest('findElements', { name }).catch(() => [])
      const fitting = named.filter(({ type }) => !types || includesName(types, type))
      return fitting.some((element) => includesName(usable, element.model)) ? undefined : fitting[0]
    }),
  )
  const element = missing.find((found) => found !== undefined)
  return element && { model, elementModel: element.model, elementName: element.name }
}

/** Throws if the element at `relPath` can't name the one at `other`, which is about to be created. */
export async function checkCanName(
  aotIndexRequest: AotService['aotIndexRequest'],
  relPath: string,
  other: string,
): Promise<void> {
  const graph = await aotIndexRequest('modelGraph').catch(() => undefined)
  if (!graph?.ready) return
  const [model, elementModel] = [findModelOf(graph, relPath), findModelOf(graph, other)]
  if (!model || !elementModel || includesName(extensibleModels(graph, model), elementModel)) return
  throw missingReferenceError({ model, elementModel, elementName: basename(other, '.xml') })
}

export function missingReferenceError(missing: MissingReference): CodedError {
  const code: MissingReferenceCode = 'missing-reference'
  return new CodedError(missingReferenceMessage(missing), code, missing)
}

export function missingReferenceOf(error: unknown): MissingReference | undefined {
  const code: MissingReferenceCode = 'missing-reference'
  return error instanceof CodedError && error.code === code ? (error.details as MissingReference) : undefined
}

export function missingReferenceMessage({ model, elementModel, elementName }: MissingReference): string {
  return `model "${model}" does not reference model "${elementModel}" of element "${elementName}" — add it in Manage Model References`
}

/** `name` is that of a table or of an extension. */
async function checkNewFields(
  sources: CheckSources,
  { name, model, fields }: { name: string; model: string; fields: string[] },
) {
  if (fields.length === 0) return
  const access = { ...metadataAccess(sources, sources.runTextTask, console.log), model }
  const lists = await readFieldLists(access, name.split('.')[0]!).catch(() => [])
  for (const list of lists) {
    if (sameName(list.owner, name)) continue
    const existing = list.fields.map(({ Name }) => textOf(Name))
    const field = fields.find((candidate) => includesName(existing, candidate))
    if (!field || (list.model && !(await areUsedTogether(sources.aotIndexRequest, model, list.model))))
      continue
    throw new Error(`${list.owner} already has a field "${field}"`)
  }
}

function findModelOf({ models }: ModelGraphReply, relPath: string): string | undefined {
  const [packageFolder = '', folder = ''] = relPath.split(/[\\/]/)
  return models.find((row) => {
    const [ownPackage = ''] = row.descriptor_path.split(/[\\/]/)
    return sameName(ownPackage, packageFolder) && sameName(modelFolder(row, ownPackage) ?? row.name, folder)
  })?.name
}
