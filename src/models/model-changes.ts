import { includesName } from '@tarn-forge/common/model-rules'
import type { ModelDescriptorPatch } from '@tarn-forge/xml-metadata/model-descriptor'
import type { ModelRecord, ReferenceDiff } from '../../host/models/channels'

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

const TEXT_FIELDS = ['displayName', 'description', 'publisher', 'layer', 'customization'] as const

/**
 * Returns the fields that the user has changed since the form was filled. The stored values can differ from those: a
 * one-line field drops line breaks. The version parts are sent all together or not at all.
 */
export function collectModelPatch(filled: ModelParameters, form: ModelParameters): ModelDescriptorPatch {
  const patch: ModelDescriptorPatch = {}
  for (const field of TEXT_FIELDS) {
    if (form[field] !== filled[field]) patch[field] = form[field]
  }

  const parts = form.version.map((part) => part.trim())
  if (parts.every((part) => part === '') || parts.join('.') === filled.version.join('.')) return patch
  const [versionMajor, versionMinor, versionBuild, versionRevision] = parts.map((part) => part || '0')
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
