// Properties are found through words: one for each name with its value, such as "tablegroup=main". The names of
// parts are properties too: "name=accountnum".

/** Longer values are told apart when the file itself is looked at. No name is longer. */
const VALUE_LENGTH = 100
/** Ends a word for the full-text index, and is part of no value. */
const END = '\u0001'

/** Collects the words of a file. */
export function createPropertyWords() {
  const words = new Set<string>()
  return {
    add(name: string, value: string) {
      words.add(`${name}=${value.length > VALUE_LENGTH ? value.slice(0, VALUE_LENGTH) : value}`)
    },
    text: () => asWords([...words].join(END)),
  }
}

export function propertyWord(name: string, value: string): string {
  return asWords(`${name}=${value.slice(0, VALUE_LENGTH)}`)
}

/** A part's name as its word has it. */
export function nameInWord(name: string): string {
  return asWords(name)
}

/** The names in the words of a file. */
export function namesInWords(words: string): string[] {
  return words.split(END).flatMap((word) => (word.startsWith('name=') ? [word.slice('name='.length)] : []))
}

/** Texts that differ only in signs have the same word, so whatever is found by a word has to be looked at. */
function asWords(text: string): string {
  return text.replace(/[^\w=\u0001]/g, '_').toLowerCase()
}
