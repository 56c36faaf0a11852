/*
 * Shows a small layer with a name field and hands the trimmed text to the caller, on Enter or the
 * Create button. The caller then either closes the prompt or shows a problem in it.
 */
import { h } from '../../../src/dom/h'
import { openLayer } from './layer'

export interface FolderNamePrompt {
  close(): void
  showProblem(text: string): void
}

/** Asks for the name of a new folder. The prompt stays open after `create`, so that it can show a refusal. */
export function promptForFolderName(proposal: string, create: (name: string) => void): FolderNamePrompt {
  const title = 'New Folder'
  const input = h('input', {
    type: 'text',
    value: proposal,
    autofocus: true,
    spellcheck: false,
    ariaLabel: 'Folder name',
    onkeydown: (event) => {
      // Enter that confirms an input method's composition must not submit the name.
      if (event.key !== 'Enter' || event.isComposing) return
      event.preventDefault()
      submit()
    },
  })
  const submit = () => create(input.value.trim())
  const problem = h('p', { className: 'problem', role: 'alert' })
  const footer = h(
    'footer',
    {},
    h('button', { type: 'button', className: 'button primary', textContent: 'Create', onclick: submit }),
    h('button', { type: 'button', className: 'button', textContent: 'Cancel', onclick: () => close() }),
  )
  const box = h('div', { className: 'box raised name-prompt' }, h('h2', {}, title), input, problem, footer)
  // The callbacks look up `close` only when they run, because it has no value until `openLayer`
  // returns.
  const close = openLayer(title, box, () => close())
  input.select()
  return {
    close,
    showProblem(text) {
      problem.textContent = text
    },
  }
}
