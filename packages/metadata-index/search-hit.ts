/*
 * Turns an element row and an optional part into a search hit, and tests their names against the
 * query's filters.
 */
import type { IndexElementRow, MetadataSearchHit } from './rows'

interface HitLocation {
  part?: { name: string; type: string } | null
  snippet?: string
  line?: number | null
}

export function createHit(
  via: MetadataSearchHit['via'],
  { name, type, model, file_path }: IndexElementRow,
  { part, snippet, line }: HitLocation,
): MetadataSearchHit {
  // Missing values leave out their keys altogether. A line of 0 or null counts as missing, but an
  // empty snippet is kept.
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

/** Whether every `name:` filter has an alternative that occurs in the element's or the part's name. */
export function matchesNameFilters(
  names: string[][],
  elementName: string,
  partName?: string | null,
): boolean {
  // The line break keeps a text from matching across the two names: "tableinsert" does not match
  // SalesTable with insert.
  const both = `${elementName}\n${partName ?? ''}`.toLowerCase()
  return names.every((texts) => texts.some((text) => both.includes(text.toLowerCase())))
}
