/** Letters typed within this time look for one word. */
const TYPE_AHEAD_MS = 700

/**
 * Finds rows by their first letters. The function takes a key press, the labels of the rows and the index of the
 * present one, and answers the index of the row to go to, which is the present one when nothing is found;
 * undefined when the key is no letter. A blank is one within a word only.
 */
export function createTypeAhead() {
  let typed = { text: '', at: 0, found: undefined as string | undefined }

  return (event: KeyboardEvent, labels: readonly string[], present: number): number | undefined => {
    const { key, timeStamp } = event
    // Whoever has gone elsewhere since begins a new word.
    const goesOn = typed.text && typed.found === labels[present] && timeStamp - typed.at < TYPE_AHEAD_MS
    const isCommand = event.ctrlKey || event.altKey || event.metaKey
    if (key.length !== 1 || isCommand || (key === ' ' && !goesOn)) {
      if (key !== 'Shift') typed.text = ''
      return undefined
    }
    const text = (goesOn ? typed.text : '') + key.toLowerCase()

    // One letter typed again and again walks through its rows.
    const isRepeated = [...text].every((letter) => letter === text[0])
    const sought = isRepeated ? text[0]! : text
    const from = isRepeated ? present + 1 : Math.max(present, 0)
    const matches = (label: string) => label.toLowerCase().startsWith(sought)
    const after = labels.slice(from).findIndex(matches)
    const match = after < 0 ? labels.findIndex(matches) : from + after
    const found = match < 0 ? present : match
    typed = { text, at: timeStamp, found: labels[found] }
    return found
  }
}
