import { h } from '../dom/h'
import { messageText } from '../dom/shown-text'
import { setInvalid } from './fields'

/** The colour of a message; each has a class `text-<tone>`. */
export type Tone = 'dim' | 'ok' | 'warning' | 'error'

/** A line for progress and errors. It keeps its height while empty, so the layout does not jump. */
export interface StatusLine {
  readonly element: HTMLElement
  /** The default tone is "dim". */
  show(text: string, tone?: Tone): void
  /** `control` is marked invalid until the line changes again. The focus does not move. */
  showError(text: string, control?: HTMLElement): void
  clear(): void
}

export function createStatusLine(): StatusLine {
  const element = h('p', { className: 'status-line', role: 'status' })
  let shownTone: Tone = 'dim'
  let invalidControl: HTMLElement | undefined

  function update(text: string, tone: Tone, control?: HTMLElement) {
    element.textContent = messageText(text)
    element.classList.remove(`text-${shownTone}`)
    element.classList.add(`text-${tone}`)
    shownTone = tone
    if (invalidControl) setInvalid(invalidControl, false)
    if (control) setInvalid(control, true)
    invalidControl = control
  }

  return {
    element,
    show: (text, tone = 'dim') => update(text, tone),
    showError: (text, control) => update(text, 'error', control),
    clear: () => update('', 'dim'),
  }
}
