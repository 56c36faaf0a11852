/** Characters typed within this interval form one search prefix. */
const TYPE_AHEAD_MS = 700

/**
 * Finds rows by typing the start of their label. The returned function takes a key press, the row labels and the
 * current index. It returns the index of the match, the current index if nothing matches, or undefined if the key is
 * not a printable character. A space counts only in the middle of a prefix.
 */
export function createTypeAhead() {
  let typed = { text: '', at: 0, found: undefined as string | undefined }

  return (event: KeyboardEvent, labels: readonly string[], current: number): number | undefined => {
    const { key, timeStamp } = event
    // Moving to another row starts a new prefix.
    const continuesPrefix =
      typed.text && typed.found === labels[current] && timeStamp - typed.at < TYPE_AHEAD_MS
    const isCommand = event.ctrlKey || event.altKey || event.metaKey
    if (key.length !== 1 || isCommand || (key === ' ' && !continuesPrefix)) {
      if (key !== 'Shift') typed.text = ''
      return undefined
    }
    const text = (continuesPrefix ? typed.text : '') + key.toLowerCase()

    // Repeating one character cycles through the rows that start with it.
    const isRepeated = [...text].every((character) => character === text[0])
    const prefix = isRepeated ? text.charAt(0) : text
    const from = isRepeated ? current + 1 : Math.max(current, 0)
    const matches = (label: string) => label.toLowerCase().startsWith(prefix)
    const after = labels.slice(from).findIndex(matches)
    const match = after < 0 ? labels.findIndex(matches) : from + after
    const found = match < 0 ? current : match
    typed = { text, at: timeStamp, found: labels[found] }
    return found
  }
}
