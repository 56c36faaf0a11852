import type { MetadataSearchHit } from '@tarn-forge/metadata-index/rows'
import { rowText } from '../dom/shown-text'

/** Formats a hit as "Element › method — matching line", omitting missing parts. */
export function searchHitLabel(hit: MetadataSearchHit): string {
  return searchHitLabelParts(hit).join('')
}

/** Splits the label after the name, for views that dim the matching line. */
export function searchHitLabelParts({
  element,
  subelement,
  snippet,
}: MetadataSearchHit): [name: string, snippet: string] {
  const name = subelement?.name ? `${element.name} › ${subelement.name}` : element.name
  return [rowText(name), snippet ? ` — ${rowText(snippet).replace(/\s+/g, ' ')}` : '']
}
