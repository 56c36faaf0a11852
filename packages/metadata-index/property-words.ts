// Each property is indexed as one full-text word made of its name and value, such as "tablegroup=main". Part names
// are indexed the same way: "name=accountnum".

/** Values are truncated to this length; the search compares the full value in the file. Names are never longer. */
const VALUE_LENGTH = 100
/** Separates words for the full-text tokenizer. It can't occur in XML. */
const SEPARATOR = '\u0001'

/** Collects the words of a file. */
export function createPropertyWords() {
  const words = new Set<string>()
  return {
    add(name: string, value: string) {
      words.add(`${name}=${value.length > VALUE_LENGTH ? value.slice(0, VALUE_LENGTH) : value}`)
    },
    text: () => asWords([...words].join(SEPARATOR)),
  }
}

export function propertyWord(name: string, value: string): string {
  return asWords(`${name}=${value.slice(0, VALUE_LENGTH)}`)
}

/** Normalizes a part name the way it is stored in a property word. */
export function normalizeName(name: string): string {
  return asWords(name)
}

/** Extracts the part names from a file's property words. */
export function namesInWords(words: string): string[] {
  return words
    .split(SEPARATOR)
    .flatMap((word) => (word.startsWith('name=') ? [word.slice('name='.length)] : []))
}

/**
 * Replaces symbols with "_". Different values can map to the same word, so matches must be verified in the file.
 */
function asWords(text: string): string {
  return text.replace(/[^\w=\u0001]/g, '_').toLowerCase()
}
