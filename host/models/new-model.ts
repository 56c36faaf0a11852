/*
 * Turns the request for a new model into the fields of its descriptor, or throws the reason why it
 * can't be created. Inputs are trimmed and given defaults first, then checked in a fixed order,
 * and last the references are resolved and tested for cycles. It works on the given scan alone and
 * writes nothing, so a caller can plan again on a newer scan.
 */
import {
  checkIdentifier,
  checkModelId,
  checkModelLayer,
  checkModelName,
  checkModelVersion,
  checkNameAmongPackages,
  checkPackageOfNewModel,
  DEFAULT_MODEL_CUSTOMIZATION,
  DEFAULT_MODEL_LAYER,
  DEFAULT_MODEL_VERSION,
  findModel,
  includesName,
  MICROSOFT_PUBLISHER,
  nextFreeModelId,
  sameName,
} from '@tarn-forge/common/model-rules'
import { validateName } from '@tarn-forge/common/validate-name'
import { isMicrosoftModel } from '@tarn-forge/metadata-index/models'
import type { CreateModelRequest } from './channels'
import type { ModelScan } from './descriptors'
import { indexReferences, type ReferenceIndex } from './reference-graph'

/**
 * Applies the defaults and returns the fields of the new descriptor, whose module is also the package folder. Throws the
 * first refusal.
 */
export function planNewModel(request: CreateModelRequest, { models, damaged, rootEntries }: ModelScan) {
  // Name and publisher have no default: a blank one becomes "" and is left to the checks below.
  // For the fields with `||`, blank input counts as missing.
  const name = request.name?.trim() ?? ''
  const requestedModule = request.module?.trim() || name
  // An existing entry's spelling wins over the typed one, so that the new model joins that package
  // folder.
  const module = rootEntries.find((entry) => sameName(entry, requestedModule)) ?? requestedModule
  const publisher = request.publisher?.trim() ?? ''
  const layer = request.layer?.trim() || DEFAULT_MODEL_LAYER
  const customization = request.customization?.trim() || DEFAULT_MODEL_CUSTOMIZATION
  const version = request.version?.trim() || DEFAULT_MODEL_VERSION
  const id = request.id?.trim() || nextFreeModelId(models)
  // A damaged descriptor belongs to a model of the package, too.
  const damagedInPackage = damaged
    .filter(({ packageFolder }) => sameName(packageFolder, module))
    .map((file) => ({ ...file, module, microsoft: isMicrosoftModel(file.name, null) }))
  // Includes the damaged descriptors, so that their names count as taken in this package.
  const packageModels = [...models, ...damagedInPackage]

  // The first message ends the chain, so the order decides which of several problems the user
  // sees. Name and module are checked before they are compared with existing models.
  const refusal =
    validateName(name) ??
    checkModelName(name) ??
    validateName(module) ??
    checkIdentifier('module name', module) ??
    checkPublisher(publisher) ??
    checkModelLayer(layer) ??
    checkCustomization(customization) ??
    checkModelVersion(version) ??
    (findModel(packageModels, name) &&
      `a model named "${name}" already exists (descriptor stem collision)`) ??
    checkNameAmongPackages(name, module, packageModels, rootEntries) ??
    checkPackageOfNewModel(module, packageModels, rootEntries) ??
    checkModelId(id ?? '')
  if (refusal) throw new Error(refusal)
  // Null only if the request has no id and no free one was found.
  if (id === null) throw new Error('no free model id in the 9000–9999 dev range — provide one explicitly')

  const index = indexReferences(models)
  const { moduleReferences, warnings } = resolveReferences(index, request.references ?? [], module)
  for (const reference of moduleReferences) {
    // A new model can close a cycle by joining an existing module: if A references B, a new model
    // in B must not reference A.
    const cycle = index.cycleRefusal({ name, module }, reference)
    if (cycle) throw new Error(cycle)
  }
  // Missing parts become "0": "7.1" gives 7, 1, 0, 0.
  const [versionMajor, versionMinor = '0', versionBuild = '0', versionRevision = '0'] = version.split('.')
  const descriptor = {
    name,
    module,
    publisher,
    layer,
    customization,
    id,
    moduleReferences,
    displayName: request.displayName?.trim() || name,
    description: request.description,
    versionMajor,
    versionMinor,
    versionBuild,
    versionRevision,
  }
  // Without warnings the joined text is empty and becomes undefined, so `create` leaves the field
  // out.
  return { descriptor, warning: warnings.join('; ') || undefined }
}

function checkPublisher(publisher: string): string | undefined {
  if (publisher === '') return 'publisher is required'
  if (!MICROSOFT_PUBLISHER.test(publisher)) return undefined
  return 'a "Microsoft" publisher is reserved — the model would be treated as read-only platform code by Tarnforge and F&O tooling'
}

/**
 * The comparison is exact, so "allow" is refused.
 */
function checkCustomization(customization: string): string | undefined {
  if (customization === 'Allow' || customization === 'DoNotAllow') return undefined
  return `customization must be "Allow" or "DoNotAllow", got "${customization}"`
}

/** Drops duplicates and references to the model's own module. */
function resolveReferences(index: ReferenceIndex, references: string[], ownModule: string) {
  const resolved = references.map(index.resolveReference)
  const moduleReferences: string[] = []
  for (const { module } of resolved) {
    // For the own module Foo, references that resolve to Foo, Bar and Bar leave one Bar. The order
    // of the request is kept.
    if (!sameName(module, ownModule) && !includesName(moduleReferences, module)) moduleReferences.push(module)
  }
  // Warnings of dropped references are returned as well.
  return { moduleReferences, warnings: resolved.flatMap(({ warning }) => warning ?? []) }
}
