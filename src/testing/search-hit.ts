import type { MetadataSearchHit } from '@tarn-forge/metadata-index/rows'

/** A search hit on an enum of the model "Fleet". */
export function searchHit(name: string, overrides: Partial<MetadataSearchHit> = {}): MetadataSearchHit {
  return {
    via: 'element',
    element: { name, type: 'AxEnum', model: 'Fleet' },
    aotPath: `Fleet/${name}`,
    filePath: `${name}.xml`,
    ...overrides,
  }
}
