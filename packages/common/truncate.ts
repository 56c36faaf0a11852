/** Shortens a text to at most `maxLength` characters, the last of which is then an ellipsis. */
export function truncate(text: string, maxLength: number): string {
  return text.length > maxLength ? `${text.slice(0, maxLength - 1)}…` : text
}

const MAX_NAMED = 5

/** Lists names for a title or a sentence. Of many, it names only the first. */
export function listNames(names: readonly string[]): string {
  const named = names.length > MAX_NAMED ? names.slice(0, MAX_NAMED - 2) : names
  const omitted = names.length - named.length
  return named.join(', ') + (omitted > 0 ? ` and ${omitted} more` : '')
}
