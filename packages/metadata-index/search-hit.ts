import type { IndexElementRow, MetadataSearchHit } from './rows'

interface HitPlace {
  part?: { name: string; type: string } | null
  snippet?: string
  line?: number | null
}

export function createHit(
  via: MetadataSearchHit['via'],
  { name, type, model, file_path }: IndexElementRow,
  { part, snippet, line }: HitPlace,
): MetadataSearchHit {
  return {
    via,
    element: { name, type, model },
    ...(part && { subelement: { name: part.name, type: part.type } }),
    ...(snippet !== undefined && { snippet }),
    aotPath: [model, type, name, ...(part ? [part.name] : [])].join('/'),
    filePath: file_path,
    ...(line && { line }),
  }
}

/** Each of the filters `name:` has a text that stands in the element's or the part's name. */
export function areInNames(names: string[][], elementName: string, partName?: string | null): boolean {
  const both = `${elementName}\n${partName ?? ''}`.toLowerCase()
  return names.every((texts) => texts.some((text) => both.includes(text.toLowerCase())))
}
