/** Matches the word characters of the index: ASCII letters, digits and "_". */
function isWordCharacter(code: number): boolean {
  return (
    (code >= 97 && code <= 122) || (code >= 65 && code <= 90) || (code >= 48 && code <= 57) || code === 95
  )
}

/** The word that the offset touches, if there is one. */
export function wordAt(text: string, offset: number): string | undefined {
  const start = wordStart(text, offset)
  let end = offset
  while (isWordCharacter(text.charCodeAt(end))) end++
  return text.slice(start, end) || undefined
}

/** Returns the start of the word that ends at the offset, or the offset itself if there is none. */
export function wordStart(text: string, offset: number): number {
  let start = offset
  while (isWordCharacter(text.charCodeAt(start - 1))) start--
  return start
}

/** Yields the offsets of whole words that equal this one in any letter case, in order. */
export function* wordOffsets(text: string, word: string): Generator<number, void, void> {
  const pattern = new RegExp(word.replace(/\W/g, '\\$&'), 'gi')
  for (let found = pattern.exec(text); found; found = pattern.exec(text)) {
    const at = found.index
    const isWhole =
      !isWordCharacter(text.charCodeAt(at - 1)) && !isWordCharacter(text.charCodeAt(at + word.length))
    if (isWhole) yield at
  }
}

/** Keeps the first item of each name. X++ names are case-insensitive. */
export function uniqueByName<T>(items: T[], nameOf: (item: T) => string): T[] {
  const seen = new Set<string>()
  return items.filter((item) => {
    const name = nameOf(item).toLowerCase()
    const isNew = !seen.has(name)
    seen.add(name)
    return isNew
  })
}
