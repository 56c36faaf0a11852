/** A space or line break that follows another character within this time belongs to a text that is being typed. */
const TYPING_PAUSE_MS = 500

/** When the user last typed text, unless a click or a key that types nothing has come since. */
let lastTypedAt = Number.NEGATIVE_INFINITY

function noteInput(event: Event) {
  const { type } = event
  const { key = '', ctrlKey, altKey, metaKey } = event as Partial<KeyboardEvent>
  const isCharacter = key.length === 1 && !ctrlKey && !altKey && !metaKey
  if (type === 'keydown' && isCharacter && key !== ' ') lastTypedAt = performance.now()
  // Enter counts after it has been handled.
  const isOther = key === 'Enter' ? type === 'keyup' : type === 'keydown' && !isCharacter && key !== 'Shift'
  if (isOther || type === 'pointerdown') lastTypedAt = Number.NEGATIVE_INFINITY
}
for (const type of ['keydown', 'keyup', 'pointerdown']) window.addEventListener(type, noteInput, true)

/** Keeps what the user goes on typing from pressing the buttons of a dialog that has just appeared, and isn't read yet. */
export function ignoreTypedAnswers(dialog: HTMLElement): void {
  dialog.addEventListener(
    'keydown',
    (event) => {
      const isTyping = performance.now() - lastTypedAt < TYPING_PAUSE_MS
      const presses =
        event.target instanceof HTMLButtonElement && (event.key === ' ' || event.key === 'Enter')
      if (!isTyping || !presses) return
      event.preventDefault()
      event.stopPropagation()
    },
    true,
  )
}
