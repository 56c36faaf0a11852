import type { MetadataSearchHit } from '@tarn-forge/metadata-index/rows'

/** "Element › method — the line that matched", with what there is of it. */
export function searchHitLabel({ element, subelement, snippet }: MetadataSearchHit): string {
  const name = subelement?.name ? `${element.name} › ${subelement.name}` : element.name
  return snippet ? `${name} — ${snippet.replace(/\s+/g, ' ')}` : name
}
