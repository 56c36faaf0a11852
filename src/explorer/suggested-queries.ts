const FILTERED = /(?:^|\s)(?:name|type|model|property|code):/i

/**
 * The query that searches the code for this text; undefined if the text already has filters. Names and code are
 * searched separately, which nobody expects who has pasted a line of code.
 */
export function codeQueryFor(text: string): string | undefined {
  return FILTERED.test(text) ? undefined : `code:"${text}"`
}
