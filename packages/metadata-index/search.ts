/*
 * Validates the query, narrows it to a scope and hands both to one of three generators, whose hits
 * are collected until the limit is reached. A query in which every filter is empty returns no hits
 * before any scope is read, and so does a query without a scope.
 */
import type { MetadataSearchHit } from './rows'
import { searchCode } from './search-files'
import { searchNames } from './search-names'
import { searchProperties } from './search-properties'
import { parseQuery } from './search-query'
import { readScope } from './search-scope'
import { UnfinishedSearchError } from './search-timeout'
import type { IndexHandle } from './store'

const DEFAULT_LIMIT = 200

/**
 * Runs a query in the filter language (see `MetadataQuery`). Throws an `UnfinishedSearchError` if it runs too long
 * without a new hit.
 */
export function searchMetadata(
  index: IndexHandle,
  text: string,
  { limit = DEFAULT_LIMIT }: { limit?: number } = {},
): MetadataSearchHit[] {
  const query = parseQuery(text)
  if (Object.values(query).every((filter) => filter.length === 0)) return []
  const scope = readScope(index, query)
  const hits: MetadataSearchHit[] = []
  if (!scope || limit <= 0) return hits
  // One filter decides the generator: code wins over properties, and names are the fallback.
  const search =
    query.code.length > 0 ? searchCode : query.properties.length > 0 ? searchProperties : searchNames
  try {
    for (const hit of search(index, query, scope, limit)) {
      // The time allowed is counted from the latest hit, not from the start.
      scope.timeout.restart()
      hits.push(hit)
      if (hits.length === limit) break
    }
  } catch (error) {
    // The caller can still use what was found before the time ran out.
    if (error instanceof UnfinishedSearchError) error.hits = hits
    throw error
  }
  return hits
}
