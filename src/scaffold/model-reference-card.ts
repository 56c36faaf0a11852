/*
 * Asks in a modal alert whether one model may reference another, and turns the user's choice into
 * a promise. Accepting resolves it with true, while cancelling goes through onClose, which
 * resolves it with false, so the caller gets an answer either way. Sending the change to the host
 * is left to the caller, as offerModelReference does.
 */
import type { MissingReference } from '../../host/scaffold/channels'
import { h } from '../dom/h'
import { formButton } from '../widgets/buttons'
import { openModalDialog } from '../widgets/modal-dialog'

export interface ModelReferenceCardInput extends MissingReference {
  /** False if the reference would create a dependency cycle. */
  addable: boolean
}

/** Explains a missing model reference. Returns whether the user wants to add it; it doesn't change anything itself. */
export function showModelReferenceCard(input: ModelReferenceCardInput): Promise<boolean> {
  return new Promise((resolve) => {
    const accept = formButton(`Add reference to ${input.elementModel}`, {
      id: 'modelref-card-accept',
      className: 'modelref-card-primary',
      primary: true,
      disabled: !input.addable,
      title: input.addable ? '' : 'adding this reference would create a dependency cycle',
      onclick() {
        // Must come before the close. A promise keeps its first value, so the false that onClose
        // passes afterwards has no effect; in the reverse order an accepted card could count as
        // declined.
        resolve(true)
        dialog.close()
      },
    })
    const cancel = formButton('Cancel', { id: 'modelref-card-cancel', onclick: () => dialog.requestClose() })
    const dialog = openModalDialog({
      id: 'modelref-card-overlay',
      ids: {
        box: 'modelref-card',
        title: 'modelref-card-title',
        body: 'modelref-card-body',
        footer: 'modelref-card-buttons',
      },
      title: 'Model reference required',
      content: explanation(input),
      buttons: [accept, cancel],
      hasStatusLine: false,
      initialFocus: input.addable ? accept : cancel,
      onClose: () => resolve(false),
    })
    const { box, title } = dialog.parts
    box.role = 'alertdialog'
    box.setAttribute('aria-labelledby', title.id)
    box.style.setProperty('--dialog-width', '680px')
  })
}

/**
 * Three names take part: with elementName Cust, elementModel Suite and model Fleet, the text says
 * that Cust belongs to Suite and that Fleet, which would get the reference, lacks it.
 */
function explanation({ elementName, elementModel, model }: ModelReferenceCardInput): HTMLElement[] {
  const note = (id: string, text: string) => h('p', { id, className: 'note' }, text)
  return [
    h(
      'p',
      { className: 'dialog-message' },
      h('code', {}, elementName),
      ' belongs to model ',
      h('b', {}, elementModel),
      '. Your model ',
      h('b', {}, model),
      ' does not reference it.',
    ),
    note(
      'modelref-card-explain',
      `An element compiles only if its model references the models of all elements that it uses or extends — xppc ` +
        `resolves ${elementName} through ${model}'s reference closure.`,
    ),
    note(
      'modelref-card-buildorder',
      `Adding the reference orders future builds of ${model} after ${elementModel}.`,
    ),
    note('modelref-card-alt', 'Cancel leaves the workspace untouched.'),
  ]
}
