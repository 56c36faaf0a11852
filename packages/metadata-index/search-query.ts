/**
 * A query in the filter language: space-separated filters that must all match. Text without a prefix is a name
 * filter. Commas separate alternatives, except in `property:`, where all must match. Values with spaces are
 * enclosed in double quotes. A filter without a value takes the next word.
 */
export interface MetadataQuery {
  /** Each a list of alternatives. */
  names: string[][]
  types: string[]
  models: string[]
  /** `value` is null to match any value, and empty to match properties without one. */
  properties: { name: string; value: string | null }[]
  code: string[]
}

/** One filter: it ends at whitespace outside quotes. An unclosed quote extends to the end of the query. */
const WORD = /(?:"[^"]*(?:"|$)|[^\s"])+/g
/** Quoted code may itself contain quotes: it ends at the one before the next filter or the end of the query. */
const QUOTED_CODE = /(?<!\S)code:\s*"([\s\S]*?)"(?=\s+(?:name|type|model|property|code):|\s*$)/gi
const FILTER = /^(name|type|model|property|code):([\s\S]*)$/i
/** The user may type a space after the colon. */
const SPACE_AFTER_FILTER = /^(?:name|type|model|property|code):$/i

export function parseQuery(text: string): MetadataQuery {
  const query: MetadataQuery = { names: [], types: [], models: [], properties: [], code: [] }
  const others = text.replace(QUOTED_CODE, (_filter, code: string) => {
    if (code.trim() !== '') query.code.push(code)
    return ' '
  })
  for (const word of joinValues(others.match(WORD) ?? [])) {
    const [, filter = 'name', value = word] = FILTER.exec(word) ?? []
    const isCode = filter.toLowerCase() === 'code'
    const values = isCode ? [value.replace(/^"/, '').trim()] : splitAtCommas(value).map(unquoted)
    const texts = values.filter((value) => value !== '')
    if (texts.length === 0) continue
    switch (filter.toLowerCase()) {
      case 'name':
        query.names.push(texts)
        break
      case 'type':
        query.types.push(...texts)
        break
      case 'model':
        query.models.push(...texts)
        break
      case 'property':
        query.properties.push(...texts.map(parseProperty))
        break
      case 'code':
        query.code.push(...texts)
    }
  }
  return query
}

function joinValues(words: string[]): string[] {
  return words.flatMap((word, at) => {
    const previous = words[at - 1] ?? ''
    if (SPACE_AFTER_FILTER.test(previous) && !FILTER.test(word)) return [previous + word]
    return SPACE_AFTER_FILTER.test(word) ? [] : [word]
  })
}

function parseProperty(text: string): MetadataQuery['properties'][number] {
  const [, name = text, value] = /^([^=]*)=([\s\S]*)$/.exec(text) ?? []
  return { name: name.trim(), value: value?.trim() ?? null }
}

function splitAtCommas(value: string): string[] {
  return value.match(/(?:"[^"]*(?:"|$)|[^,"])+/g) ?? []
}

function unquoted(value: string): string {
  return value.replaceAll('"', '').trim()
}
