/*
 * Carries out the scaffolding requests of the page: it writes an extension, proposes a name, lists
 * members or only drafts the XML. To write or draft, a request is read and completed, compared
 * with the indexed target and turned into XML; `scaffold` also places it in a model and creates
 * the file. The target travels along as facts, where null means that the index doesn't know it and
 * undefined that the index gave no answer.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { optionalString } from '@tarn-forge/common/type-guards'
import {
  extendedTypes,
  extensionTargetKind,
  findMethodName,
  type GeneratedFile,
  type ScaffoldFieldSpec,
} from '@tarn-forge/scaffolding'
import { fieldTypeFor } from '@tarn-forge/scaffolding/builders/table-tree'
import type { AotService } from '../aot/aot-service'
import type { OmitPrebuilt } from '../build/prebuilt-packages'
import { metadataAccess } from '../designer/related-elements'
import { createFiles } from '../disk/create-files'
import { resolveInside } from '../disk/inside'
import type { HostContext } from '../host-context'
import { findModelFolder, withModelLineEnds } from '../models/destination'
import { findEdtOrEnum } from '../wizard/resolve-types'
import type { ExtensibleMember, ScaffoldRequest, ScaffoldResult } from './channels'
import { type CheckSources, checkChange, missingReferenceError } from './check-change'
import {
  checkTargetType,
  type ExtensionTarget,
  findOwner,
  firstOfEachName,
  isVisible,
  listEvents,
  listWrappable,
} from './check-target'
import { extensionElementType, pickFreeName } from './extension-names'
import { findExtensionTarget, findExtensionTargets, readTargetCode } from './extension-target'
import { generateElement, type TargetFacts } from './generate-element'
import { type PlacementSources, resolveExtensionPlacement } from './scaffold-precondition'
import { checkIdentifiers, checkNames, readKind, readScaffoldRequest } from './scaffold-request'
import { findNamesake, otherVariantMessage } from './taken-names'

/** What is needed to read the element that an extension refers to. */
export type TargetSources = Pick<AotService, 'getAotRoot' | 'aotIndexRequest'> &
  Pick<HostContext, 'runTextTask'>

export type ScaffoldSources = PlacementSources &
  TargetSources &
  Pick<AotService, 'reindexFiles'> &
  Pick<HostContext, 'changeFiles'> & { omitPrebuilt: OmitPrebuilt }

/** Checks, generates and writes one extension. Rejects with the reason if nothing was written. */
export async function scaffold(
  value: unknown,
  sources: ScaffoldSources,
  log: (line: string) => void,
): Promise<ScaffoldResult> {
  const { getAotRoot, reindexFiles } = sources
  const { activeModel } = await sources.getActiveModelAnchor()
  const request = await completeRequest(value, sources, activeModel ?? undefined)
  const { model: requestedModel, module: requestedModule, targetName } = request
  const targetTypes = extendedTypes(request.kind, request.targetKind)
  const root = getAotRoot()
  if (!root) throw new Error('there is no metadata folder to write into')

  // The two lookups don't depend on each other. A refused placement is a value and not an
  // exception, so an error from `describeTarget`, such as an unfit element type, is reported
  // before it.
  const [placement, target] = await Promise.all([
    resolveExtensionPlacement({ requestedModel, requestedModule, targetName, targetTypes }, sources),
    describeTarget(request, root, sources, activeModel ?? requestedModule),
  ])
  if (!placement.ok) {
    log(`scaffold rejected: ${placement.reason}`)
    throw placement.missingReference
      ? missingReferenceError(placement.missingReference)
      : new Error(placement.reason)
  }

  const result = await generateAndWrite(
    root,
    { ...request, model: placement.model, module: placement.module },
    target,
    sources,
  )
  const { relPath, fullPath } = result
  // The answer doesn't wait for the index. The file exists by now, so a failure here is only
  // logged and doesn't reject the request.
  reindexFiles([relPath]).then(
    () => log(`indexed new element ${relPath}`),
    (error) => log(`reindex of ${relPath} failed: ${messageOf(error)}`),
  )
  console.log(`[scaffold] wrote ${fullPath}`)
  // Only null sets the flag. Undefined means that the index didn't answer, which says nothing
  // about the target.
  return target === null ? { ...result, isTargetUnknown: true } : result
}

/** Returns the first free name for an extension or handler of the target. */
export async function proposeName(
  kindValue: unknown,
  targetValue: unknown,
  sources: Pick<ScaffoldSources, 'getAotRoot' | 'aotIndexRequest'>,
): Promise<string> {
  const kind = readKind(kindValue)
  const targetName = optionalString(targetValue) ?? ''
  const types = extendedTypes(kind)
  // A failed lookup counts as an unknown target, and the name is then built from the typed
  // spelling.
  const target = await findExtensionTarget(sources.aotIndexRequest, targetName, types).catch(() => null)
  const type = extensionElementType(kind)
  return pickFreeName(
    kind,
    target?.name ?? targetName,
    async (name) => (await findNamesake(sources, { type, name })) !== undefined,
  )
}

/** Returns nothing for a target that the index doesn't know. */
export async function listMembers(value: unknown, sources: ScaffoldSources): Promise<ExtensibleMember[]> {
  const request = readScaffoldRequest(value)
  const { activeModel } = await sources.getActiveModelAnchor()
  const targets = await readTargets(request, sources, activeModel ?? undefined)
  // `slice(0, undefined)` keeps all targets. With a target kind the end is 1, so only the first
  // element is used.
  const members = targets
    .slice(0, request.targetKind && 1)
    .filter(({ code }) => isVisible(code))
    .flatMap(({ kind, code: { methods } }) =>
      request.kind === 'eventHandler' ? listEvents(kind, methods) : listWrappable(methods),
    )
  return firstOfEachName(members)
}

/** Checks and generates an extension without placing or writing it. */
export async function draftElement(value: unknown, sources: TargetSources): Promise<GeneratedFile> {
  const request = await completeRequest(value, sources)
  checkIdentifiers(request)
  return generateElement(request, await describeTarget(request, sources.getAotRoot(), sources))
}

async function generateAndWrite(
  root: string,
  request: ScaffoldRequest,
  facts: TargetFacts | null | undefined,
  sources: CheckSources & Pick<ScaffoldSources, 'changeFiles' | 'omitPrebuilt'>,
): Promise<ScaffoldResult> {
  // This has to come before any path is built, because the names become folders and a file name.
  checkNames(request)
  // `model` is looked up as the package folder and `module` as the model folder in it. The path
  // uses the returned names, not the requested ones.
  const { packageFolder, modelFolder } = await findModelFolder(
    root,
    request.model,
    request.module,
    sources.omitPrebuilt,
  )
  const type = extensionElementType(request.kind)
  const pathOf = (name: string) => join(packageFolder, modelFolder, type, `${name}.xml`)
  // The index lists a new file only after a moment.
  const isTaken = async (name: string) =>
    existsSync(resolveInside(root, pathOf(name))) ||
    (await findNamesake(sources, { type, name })) !== undefined

  // The spelling of the index wins: for a class extension of `cust`, an element `Cust` leads to
  // `Cust_Extension`.
  const target = facts?.element.name ?? request.targetName
  const extensionName = request.extensionName ?? (await pickFreeName(request.kind, target, isTaken))
  const { fileName, xml: generated } = generateElement({ ...request, extensionName }, facts)
  const relPath = pathOf(extensionName)
  const xml = await withModelLineEnds(root, relPath, generated)
  // `current` is null because the file is new. A refusal ends the request here, before anything is
  // on the disk.
  await checkChange(sources, { relPath, current: null, proposed: xml })
  const fullPath = resolveInside(root, relPath)
  // Looked up before the write, so that the new file can't be found as its own namesake. A
  // namesake doesn't stop the write at this point, but only adds a warning to the result.
  const namesake = await findNamesake(sources, { type, name: extensionName })
  // Nothing reserves the path up to here, so two overlapping requests can arrive with the same
  // one.
  await sources.changeFiles(() => createFiles([{ path: fullPath, content: xml }]))
  return { fileName, relPath, fullPath, ...(namesake && { warning: otherVariantMessage(namesake) }) }
}

/** Reads a request, and finds out what it leaves open: the types of fields, and which of several elements it means. */
async function completeRequest(
  value: unknown,
  sources: TargetSources,
  model?: string,
): Promise<ScaffoldRequest> {
  const request = await withEdtTypes(readScaffoldRequest(value), sources)
  const member = request.delegate ?? findMethodName(request.signature ?? '')
  // With a given target kind, or without a member to look for, nothing is left open and no code
  // has to be read.
  if (request.targetKind || !member) return request
  const targets = await readTargets(request, sources, model)
  // If no target owns the member, the kind stays undefined and later steps consider all types that
  // the request allows.
  return { ...request, targetKind: findOwner(request.kind, targets, member, request.signature)?.kind }
}

/** Reads the elements of the requested name that can be extended, such as a table and its form. */
async function readTargets(
  { kind, targetName, targetKind }: ScaffoldRequest,
  sources: TargetSources,
  model?: string,
): Promise<ExtensionTarget[]> {
  const types = extendedTypes(kind, targetKind)
  const found = await findExtensionTargets(sources.aotIndexRequest, targetName, types, model).catch(() => [])
  // Types without an extension target kind give an empty list, which `flat` removes. The order of
  // the found elements is kept, which matters to `listMembers` when it takes the first.
  const targets = found.map(async (element) => {
    const foundKind = extensionTargetKind(element.type)
    if (!foundKind) return []
    return { kind: foundKind, code: await readTargetCode(sources, sources.getAotRoot(), element, model) }
  })
  return (await Promise.all(targets)).flat()
}

/** A field has the type of its EDT. The requested type applies only if the EDT can't be found. */
async function withEdtTypes(request: ScaffoldRequest, sources: TargetSources): Promise<ScaffoldRequest> {
  const access = metadataAccess(sources, sources.runTextTask, console.log)
  const readType = async (field: ScaffoldFieldSpec): Promise<ScaffoldFieldSpec> => {
    const found = field.edt ? await findEdtOrEnum(access, field.edt).catch(() => undefined) : undefined
    if (!found) return field
    const { enumType, isEnum } = found
    // An enum may be given in place of an EDT, such as `Color`. It then goes into `enumType`, and
    // `edt` has to be overwritten because the spread of `field` has already copied it.
    return { ...field, type: fieldTypeFor(found) ?? field.type, enumType, ...(isEnum && { edt: undefined }) }
  }
  return { ...request, fields: request.fields && (await Promise.all(request.fields.map(readType))) }
}

/**
 * Returns null for a target that the index doesn't know, and undefined while the index isn't ready: extensions can be
 * written in both cases. Throws for an element that can't have this kind of extension.
 */
async function describeTarget(
  { kind, targetName, targetKind }: ScaffoldRequest,
  root: string,
  sources: TargetSources,
  model?: string,
): Promise<TargetFacts | null | undefined> {
  const types = extendedTypes(kind, targetKind)
  const element = await findExtensionTarget(sources.aotIndexRequest, targetName, types, model).catch(
    () => undefined,
  )
  // Null and undefined are passed on as they came, because `scaffold` gives them different
  // meanings.
  if (!element) return element
  checkTargetType(kind, element)
  // A wrapper or handler refers to a member, which has to be found in the code. A class is also
  // read for a plain extension, because its declaration can rule one out, as for an interface.
  const needsCode = kind === 'cocWrapper' || kind === 'eventHandler' || element.type === 'AxClass'
  return needsCode ? { element, code: await readTargetCode(sources, root, element, model) } : { element }
}
