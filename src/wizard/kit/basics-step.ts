/*
 * Builds the wizard step that asks where a new element goes and what it is called, and the part of
 * the context behind it. The inputs write into the context on each change, and `validate` reads
 * the same values later.
 */
import { isOwnModel } from '@tarn-forge/common/model-rules'
import type { WizardPrefill } from '../../dom/page-events'
import { listDestinations, suggestFolders } from '../../scaffold/folder-suggestions'
import { errorIf, validateXppIdentifier } from './validation'
import type { BasicsContext, WizardStep } from './wizard-definition'
import { bind, labelled, textControl, textField, trimmed } from './wizard-fields'

interface BasicsOptions<Context> {
  /** Shown below the name. */
  extraFields?(context: Context): HTMLElement[]
}

/**
 * Values absent from the prefill become "", which `validate` then reports for the folders.
 */
export function basicsContext({ model = '', module = '', targetName = '' }: WizardPrefill): BasicsContext {
  return { model, module, name: targetName }
}

/**
 * The step with destination and name. `kind` is the word for the element, such as "Class", and `type` is its element
 * type, which can depend on the context.
 */
export function basicsStep<Context extends BasicsContext>(
  kind: string,
  type: string | ((context: Context) => string),
  { extraFields }: BasicsOptions<Context> = {},
): WizardStep<Context> {
  return {
    id: 'basics',
    title: 'Basics',
    newElementType: (context) => (typeof type === 'string' ? type : type(context)),
    render(container, context) {
      // Typed as the base interface so that `bind` yields plain string bindings, whatever the
      // generic `Context` narrows them to.
      const basics: BasicsContext = context
      const model = labelled('Model', textControl(trimmed(bind(basics, 'model')), ''))
      const module = labelled('Module', textControl(trimmed(bind(basics, 'module')), ''))
      // The host refuses to change others.
      const writable = listDestinations().then((all) => all.filter(({ record }) => isOwnModel(record)))
      // Not awaited: the fields appear at once, while the list of destinations may still be
      // loading.
      suggestFolders(model, module, writable)
      container.append(
        model.element,
        module.element,
        textField(bind(basics, 'name'), `${kind} name`, 'PascalCase identifier'),
        ...(extraFields?.(context) ?? []),
      )
    },
    // Trims again because a prefilled folder reaches the context as it is; only typed text passes
    // through `trimmed`.
    validate: ({ model, module, name }) => [
      ...errorIf(!model.trim(), 'model', 'Destination model is required.'),
      ...errorIf(!module.trim(), 'module', 'Destination module is required.'),
      ...validateXppIdentifier(name, 'name', `${kind} name`),
    ],
  }
}
