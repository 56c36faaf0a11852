import { includesName } from '@tarn-forge/common/model-rules'
import type { ModelDescriptorPatch } from '@tarn-forge/xml-metadata/model-descriptor'
import type { ModelRecord } from '../../host/models/channels'

/** The values of the Parameters tab, as typed. */
export interface ModelParameters {
  displayName: string
  publisher: string
  description: string
  layer: string
  /** Empty while the descriptor has none. */
  customization: string
  /** Major, minor, build and revision. */
  version: string[]
}

export interface ReferenceDiff {
  added: string[]
  removed: string[]
}

const STORED_FIELDS = ['displayName', 'description', 'publisher', 'layer', 'customization'] as const

/** Returns the fields that differ from the stored model. The version parts are sent all together or not at all. */
export function collectModelPatch(model: ModelRecord, form: ModelParameters): ModelDescriptorPatch {
  const patch: ModelDescriptorPatch = {}
  for (const field of STORED_FIELDS) {
    if (form[field] !== (model[field] ?? '')) patch[field] = form[field]
  }

  const parts = form.version.map((part) => part.trim() || '0')
  if (form.version.every((part) => part.trim() === '') || parts.join('.') === model.version) return patch
  const [versionMajor, versionMinor, versionBuild, versionRevision] = parts
  return { ...patch, versionMajor, versionMinor, versionBuild, versionRevision }
}

/** Returns the version that the patch sets, or undefined if it sets none. */
export function patchedVersion(patch: ModelDescriptorPatch): string | undefined {
  const { versionMajor, versionMinor, versionBuild, versionRevision } = patch
  return versionMajor && [versionMajor, versionMinor, versionBuild, versionRevision].join('.')
}

export function referenceDiff(before: readonly string[], after: readonly string[]): ReferenceDiff {
  return {
    added: after.filter((entry) => !includesName(before, entry)),
    removed: before.filter((entry) => !includesName(after, entry)),
  }
}

/** Returns one preview line for each change. */
export function modelChangeLines(
  model: ModelRecord,
  patch: ModelDescriptorPatch,
  references: readonly string[],
): string[] {
  const { added, removed } = referenceDiff(model.moduleReferences, references)
  const parameters = [
    ['DisplayName', model.displayName, patch.displayName],
    ['Description', model.description, patch.description],
    ['Publisher', model.publisher, patch.publisher],
    ['Layer', model.layer, patch.layer],
    ['Customization', model.customization, patch.customization],
    ['Version', model.version, patchedVersion(patch)],
  ]
  return [
    ...parameters
      .filter(([, from, to]) => to !== undefined && to !== from)
      .map(([field, from, to]) => `${field}: "${from ?? ''}" → "${to}"`),
    ...added.map((entry) => `+ reference ${entry}`),
    ...removed.map((entry) => `− reference ${entry}`),
  ]
}
