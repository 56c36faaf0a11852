const FILTERED = /(?:^|\s)(?:name|type|model|property|code):/i
const LABEL = /^@[^\s"]+$/

interface SuggestedQuery {
  label: string
  query: string
}

/**
 * Returns the queries to offer when no name matches this text; none if the text already has filters. Names, code and
 * properties are searched separately, which nobody expects who has pasted a line of code or a label.
 */
export function suggestedQueries(typed: string): SuggestedQuery[] {
  if (FILTERED.test(typed)) return []
  // A message is often copied with the quotes around it.
  const text = typed.trim().replace(/^(['"])(.+)\1$/s, '$2')
  const suggest = (scope: string, query: string) => ({ label: `Search the ${scope}: ${query}`, query })
  return [
    ...(LABEL.test(text) ? [suggest('labels', `property:Label=${text}`)] : []),
    suggest('code', `code:"${text}"`),
  ]
}
