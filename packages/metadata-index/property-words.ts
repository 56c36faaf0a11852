/** Longer values are told apart when the file itself is looked at. */
const VALUE_LENGTH = 60
/** Ends a word for the full-text index, and is no part of any value. */
const END = '\u0001'

/** Collects the properties of a file as words for the full-text index: one for each name with its value. */
export function createPropertyWords() {
  const words = new Set<string>()
  return {
    add(name: string, value: string) {
      words.add(`${name}=${value.length > VALUE_LENGTH ? value.slice(0, VALUE_LENGTH) : value}`)
    },
    text: () => asWords([...words].join(END)),
  }
}

/** The word under which a property with its value is found. Values that differ only in signs share one. */
export function propertyWord(name: string, value: string): string {
  const words = createPropertyWords()
  words.add(name, value)
  return words.text()
}

function asWords(text: string): string {
  return text.replace(/[^\w=\u0001]/g, '_').toLowerCase()
}
