import { h } from '../dom/h'
import { formButton } from '../widgets/buttons'
import { openModalDialog } from '../widgets/modal-dialog'

export interface ModelReferenceCardInput {
  elementName: string
  elementModel: string
  projectModel: string
  /** False if the reference would create a dependency cycle. */
  addable: boolean
}

export type ModelReferenceOutcome = 'accept' | 'proceed' | 'cancel'

/** Explains a missing model reference and asks what to do. It doesn't change anything itself. */
export function showModelReferenceCard(input: ModelReferenceCardInput): Promise<ModelReferenceOutcome> {
  return new Promise((resolve) => {
    const choose = (outcome: ModelReferenceOutcome) => () => {
      resolve(outcome)
      dialog.close()
    }
    const accept = formButton(`Add reference to ${input.elementModel}`, {
      id: 'modelref-card-accept',
      className: 'modelref-card-primary',
      primary: true,
      disabled: !input.addable,
      title: input.addable ? '' : 'adding this reference would create a dependency cycle',
      onclick: choose('accept'),
    })
    const proceed = formButton('Generate anyway (will not compile)', {
      id: 'modelref-card-proceed',
      title: 'the extension is refused while the reference is missing',
      onclick: choose('proceed'),
    })
    const cancel = formButton('Cancel', { id: 'modelref-card-cancel', onclick: choose('cancel') })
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
      buttons: [accept, proceed, cancel],
      hasStatusLine: false,
      initialFocus: input.addable ? accept : cancel,
      onClose: () => resolve('cancel'),
    })
    const { box, title } = dialog.parts
    box.role = 'alertdialog'
    box.setAttribute('aria-labelledby', title.id)
    box.style.setProperty('--dialog-width', '680px')
  })
}

function explanation({ elementName, elementModel, projectModel }: ModelReferenceCardInput): HTMLElement[] {
  const note = (id: string, text: string) => h('p', { id, className: 'note' }, text)
  return [
    h(
      'p',
      { className: 'dialog-message' },
      h('code', {}, elementName),
      ' belongs to model ',
      h('b', {}, elementModel),
      '. Your project model ',
      h('b', {}, projectModel),
      ' does not reference it.',
    ),
    note(
      'modelref-card-explain',
      'F&O extension types (class/table extensions, CoC, event handlers) compile only when the extending model ' +
        `references the extended element's model — xppc resolves ${elementName} through ${projectModel}'s ` +
        'reference closure.',
    ),
    note(
      'modelref-card-buildorder',
      `Adding the reference orders future builds of ${projectModel} after ${elementModel}.`,
    ),
    note(
      'modelref-card-alt',
      "Cancel leaves the workspace untouched — you can also extend in the element's own model via the existing " +
        '"New … Extension" rows.',
    ),
  ]
}
