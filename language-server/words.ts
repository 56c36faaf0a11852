/** Counted as the index counts them: ASCII letters, digits and "_". */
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

/** Where the word that ends at the offset begins; the offset itself when none does. */
export function wordStart(text: string, offset: number): number {
  let start = offset
  while (isWordCharacter(text.charCodeAt(start - 1))) start--
  return start
}

/** The offsets at which the text holds this very word, in order. */
export function* wordPlaces(text: string, word: string): Generator<number, void, void> {
  for (let at = text.indexOf(word); at !== -1; at = text.indexOf(word, at + 1)) {
    const isWhole =
      !isWordCharacter(text.charCodeAt(at - 1)) && !isWordCharacter(text.charCodeAt(at + word.length))
    if (isWhole) yield at
  }
}

/** Leaves out what repeats an earlier name. X++ doesn't tell names apart by letter case. */
export function firstOfEachName<T>(items: T[], nameOf: (item: T) => string): T[] {
  const seen = new Set<string>()
  return items.filter((item) => {
    const name = nameOf(item).toLowerCase()
    const isNew = !seen.has(name)
    seen.add(name)
    return isNew
  })
}
