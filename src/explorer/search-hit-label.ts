import type { MetadataSearchHit } from '@tarn-forge/metadata-index/rows'
import { rowText } from '../dom/shown-text'
import type { Icon } from '../widgets/icon'
import { elementLabel } from './element-label'
import { typeLabel } from './type-label'

/** Returns "Element › method", and the matching line for the dim text after it. */
export function searchHitLabel({
  element,
  subelement,
  snippet,
  filePath,
}: MetadataSearchHit): [name: string, snippet: string] {
  const label = elementLabel({ name: element.name, file_path: filePath })
  const name = subelement?.name ? `${label} › ${subelement.name}` : label
  return [rowText(name), snippet ? ` — ${rowText(snippet).replace(/\s+/g, ' ')}` : '']
}

/** Returns the icon of what was found and a text such as "method of class · Fleet". */
export function searchHitType({ element, subelement }: Pick<MetadataSearchHit, 'element' | 'subelement'>): {
  icon: Icon
  detail: string
} {
  const { icon, word } = typeLabel(subelement?.type ?? element.type)
  const owner = subelement ? ` of ${typeLabel(element.type).word}` : ''
  return { icon, detail: rowText(element.model ? `${word}${owner} · ${element.model}` : `${word}${owner}`) }
}
