/*
 * Builds a modal box with one button for each label and reports the index of the chosen one. A
 * press, like a dismissal of the layer, goes no further than `onButton`: the box stays open until
 * the caller runs the returned function.
 */
import { h } from '../../../src/dom/h'
import type { MessageOptions } from '../desktop-shell'
import { openLayer } from './layer'

const ICONS: Record<MessageOptions['type'], string> = { info: 'i', question: '?', warning: '!', error: '×' }

/** Shows the box until a button is pressed; closing it otherwise counts as its cancel button. */
export function showMessageBox(options: MessageOptions, onButton: (button: number) => void): () => void {
  const { type, title, message, detail, buttons, defaultButton = 0 } = options
  // Without an explicit cancel button the last one counts, so index 2 of three buttons.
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
  // The arrow keys move the focus in a circle. With three buttons, Left on the first gives -1 % 3
  // = -1, which `at` reads as the last; Right on the last gives 3 % 3 = 0.
  box.addEventListener('keydown', (event) => {
    const step = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }[event.key]
    const current = choices.indexOf(event.target as HTMLButtonElement)
    if (step) choices.at((current + step) % choices.length)!.focus()
  })
  return openLayer(title, box, () => onButton(cancelButton))
}
