import type { MetadataSearchHit } from '@tarn-forge/metadata-index/rows'

/** Formats a hit as "Element › method — matching line", omitting missing parts. */
export function searchHitLabel({ element, subelement, snippet }: MetadataSearchHit): string {
  const name = subelement?.name ? `${element.name} › ${subelement.name}` : element.name
  return snippet ? `${name} — ${snippet.replace(/\s+/g, ' ')}` : name
}
