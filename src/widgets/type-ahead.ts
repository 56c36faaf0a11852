/** Letters typed within this time look for one word. */
const TYPE_AHEAD_MS = 700

/**
 * Finds rows by their first letters. The function takes a key press, the labels of the rows and the index of the
 * present one, and answers the index of the row to go to, which is the present one when nothing is found;
 * undefined when the key is no letter. Typing begins anew when `level`, whatever it is, changes.
 */
export function createTypeAhead() {
  let typed = { text: '', at: 0, level: undefined as unknown }

  return (
    { key, timeStamp, ctrlKey, altKey, metaKey }: KeyboardEvent,
    labels: readonly string[],
    present: number,
    level?: unknown,
  ): number | undefined => {
    if (key.length !== 1 || key === ' ' || ctrlKey || altKey || metaKey) return undefined
    const goesOn = typed.level === level && timeStamp - typed.at < TYPE_AHEAD_MS
    typed = { text: (goesOn ? typed.text : '') + key.toLowerCase(), at: timeStamp, level }

    // One letter typed again and again walks through its rows.
    const isRepeated = [...typed.text].every((letter) => letter === typed.text[0])
    const sought = isRepeated ? typed.text[0]! : typed.text
    const from = isRepeated ? present + 1 : Math.max(present, 0)
    const matches = (label: string) => label.toLowerCase().startsWith(sought)
    const after = labels.slice(from).findIndex(matches)
    const found = after < 0 ? labels.findIndex(matches) : from + after
    return found < 0 ? present : found
  }
}
