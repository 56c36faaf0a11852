import { join } from 'node:path'
import { CodedError } from '@tarn-forge/common/coded-error'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { extendedTypes, type GeneratedFile } from '@tarn-forge/scaffolding'
import type { AotService } from '../aot/aot-service'
import { createFiles } from '../disk/create-files'
import { resolveInside } from '../disk/inside'
import type { MissingReferenceCode, ScaffoldRequest, ScaffoldResult } from './channels'
import { checkTargetType } from './check-target'
import { findExtensionTarget, readTargetCode } from './extension-target'
import { generateElement, type TargetFacts } from './generate-element'
import { type PlacementSources, resolveExtensionPlacement } from './scaffold-precondition'
import { checkIdentifiers, checkNames, readScaffoldRequest } from './scaffold-request'

export type ScaffoldSources = PlacementSources & Pick<AotService, 'getAotRoot' | 'reindexFiles'>

/** Checks, generates and writes one extension. Rejects with the reason if nothing was written. */
export async function scaffold(
  value: unknown,
  sources: ScaffoldSources,
  log: (line: string) => void,
): Promise<ScaffoldResult> {
  const { getAotRoot, reindexFiles } = sources
  const request = readScaffoldRequest(value)
  const { model: requestedModel, module: requestedModule, targetName } = request
  const targetTypes = extendedTypes(request.kind, request.targetKind)
  const root = getAotRoot()
  if (!root) throw new Error('there is no metadata folder to write into')

  const [placement, target] = await Promise.all([
    resolveExtensionPlacement({ requestedModel, requestedModule, targetName, targetTypes }, sources),
    describeTarget(request, root, sources.aotIndexRequest),
  ])
  // The placement was checked against the index of the previous root.
  if (getAotRoot() !== root) throw new Error('the metadata folder has changed meanwhile; no file was written')
  if (!placement.ok) {
    log(`scaffold rejected: ${placement.reason}`)
    const { reason, missingReference } = placement
    const code: MissingReferenceCode = 'missing-reference'
    throw missingReference ? new CodedError(reason, code, missingReference) : new Error(reason)
  }

  const result = await generateAndWrite(
    root,
    { ...request, model: placement.model, module: placement.module },
    target,
  )
  const { relPath, fullPath } = result
  reindexFiles([relPath]).then(
    () => log(`indexed new element ${relPath}`),
    (error) => log(`reindex of ${relPath} failed: ${messageOf(error)}`),
  )
  console.log(`[scaffold] wrote ${fullPath}`)
  return target === null ? { ...result, isTargetUnknown: true } : result
}

/** Checks and generates an extension without placing or writing it. */
export async function draftElement(
  value: unknown,
  { getAotRoot, aotIndexRequest }: Pick<AotService, 'getAotRoot' | 'aotIndexRequest'>,
): Promise<GeneratedFile> {
  const request = readScaffoldRequest(value)
  checkIdentifiers(request)
  return generateElement(request, await describeTarget(request, getAotRoot(), aotIndexRequest))
}

async function generateAndWrite(
  root: string,
  request: ScaffoldRequest,
  target: TargetFacts | null | undefined,
): Promise<ScaffoldResult> {
  checkNames(request)
  const { fileName, xml } = generateElement(request, target)
  const typeFolder = request.kind === 'tableExtension' ? 'AxTableExtension' : 'AxClass'
  const relPath = join(request.model, request.module, typeFolder, fileName)
  const fullPath = resolveInside(root, relPath)
  await createFiles([{ path: fullPath, content: xml }])
  return { fileName, relPath, fullPath }
}

/**
 * Returns null for a target that the index doesn't know, and undefined while the index isn't ready: extensions can be
 * written in both cases. Throws for an element that can't have this kind of extension.
 */
async function describeTarget(
  { kind, targetName, targetKind }: ScaffoldRequest,
  root: string,
  aotIndexRequest: AotService['aotIndexRequest'],
): Promise<TargetFacts | null | undefined> {
  const types = extendedTypes(kind, targetKind)
  const element = await findExtensionTarget(aotIndexRequest, targetName, types).catch(() => undefined)
  if (!element) return element
  checkTargetType(kind, element)
  const needsCode = kind === 'cocWrapper' || kind === 'eventHandler' || element.type === 'AxClass'
  return needsCode ? { element, code: await readTargetCode(aotIndexRequest, root, element) } : { element }
}
