import type { WizardPrefill } from '../../dom/page-events'
import { errorIf, validateXppIdentifier } from './validation'
import type { BasicsContext, WizardStep } from './wizard-definition'
import { bind, textField, trimmed } from './wizard-fields'

interface BasicsOptions<Context> {
  /** Shown below the name. */
  extraFields?(context: Context): HTMLElement[]
  onNameInput?(context: Context): void
}

export function basicsContext({ model = '', module = '', targetName = '' }: WizardPrefill): BasicsContext {
  return { model, module, name: targetName }
}

/** The step with destination and name. `kind` is the word for the element, such as "Class". */
export function basicsStep<Context extends BasicsContext>(
  kind: string,
  { extraFields, onNameInput }: BasicsOptions<Context> = {},
): WizardStep<Context> {
  return {
    id: 'basics',
    title: 'Basics',
    render(container, context) {
      const basics: BasicsContext = context
      const name = bind(basics, 'name', () => onNameInput?.(context))
      container.append(
        textField(trimmed(bind(basics, 'model')), 'Model'),
        textField(trimmed(bind(basics, 'module')), 'Module'),
        textField(name, `${kind} name`, 'PascalCase identifier'),
        ...(extraFields?.(context) ?? []),
      )
    },
    validate: ({ model, module, name }) => [
      ...errorIf(!model.trim(), 'model', 'Destination model is required.'),
      ...errorIf(!module.trim(), 'module', 'Destination module is required.'),
      ...validateXppIdentifier(name, 'name', `${kind} name`),
    ],
  }
}
