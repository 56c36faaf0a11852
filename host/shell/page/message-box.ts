import { h } from '../../../src/dom/h'
import type { MessageOptions } from '../desktop-shell'
import { openLayer } from './layer'

const ICONS: Record<MessageOptions['type'], string> = { info: 'i', question: '?', warning: '!', error: '×' }

/** A space or line break that follows another character within this time belongs to a text that is being typed. */
const TYPING_PAUSE_MS = 500

/** When the user last typed text, unless a command, a click or a change of the selected button has come since. */
let lastTypedAt = Number.NEGATIVE_INFINITY
const noteInput = (event: Event) => {
  const { key = '', ctrlKey, altKey, metaKey } = event as Partial<KeyboardEvent>
  if (event.type !== 'keydown' || ctrlKey || altKey || metaKey || /^(Arrow|Tab)/.test(key))
    lastTypedAt = Number.NEGATIVE_INFINITY
  else if (key.length === 1 && key !== ' ') lastTypedAt = performance.now()
}
for (const type of ['keydown', 'pointerdown']) window.addEventListener(type, noteInput, true)

/** Shows the box until a button is pressed; closing it otherwise counts as its cancel button. */
export function showMessageBox(options: MessageOptions, onButton: (button: number) => void): () => void {
  const { type, title, message, detail, buttons, defaultButton = 0 } = options
  const cancelButton = options.cancelButton ?? buttons.length - 1
  const choices = buttons.map((label, index) =>
    h('button', {
      type: 'button',
      className: index === defaultButton ? 'button primary' : 'button',
      autofocus: index === defaultButton,
      textContent: label,
      onclick: () => onButton(index),
    }),
  )
  const box = h(
    'div',
    { className: 'box raised message-box' },
    h('h2', {}, title),
    h('span', { className: `severity-icon ${type}`, textContent: ICONS[type], ariaHidden: 'true' }),
    h(
      'div',
      { className: 'text' },
      h('p', { className: 'message' }, message),
      h('p', { className: 'detail', hidden: !detail }, detail ?? ''),
    ),
    h('footer', {}, ...choices),
  )
  box.addEventListener('keydown', (event) => {
    // A question that appears while the user types hasn't been read yet.
    const isTyping = performance.now() - lastTypedAt < TYPING_PAUSE_MS
    if (isTyping && (event.key === ' ' || event.key === 'Enter')) event.preventDefault()
    const step = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }[event.key]
    const current = choices.indexOf(event.target as HTMLButtonElement)
    if (step) choices.at((current + step) % choices.length)!.focus()
  })
  return openLayer(title, box, () => onButton(cancelButton))
}
