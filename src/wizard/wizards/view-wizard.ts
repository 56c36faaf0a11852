/*
 * Collects a name, an existing query and an optional label for a new view, and turns them into
 * scaffolding parameters. The steps edit one shared context, from which `buildParams` picks the
 * three values.
 */
import { basicsContext, basicsStep } from '../kit/basics-step'
import { validateExistingName } from '../kit/validation'
import {
  type BasicsContext,
  prefillTarget,
  unlessBlank,
  type WizardDefinition,
} from '../kit/wizard-definition'
import { bind, nameField, optionalLabelField, trimmed, wizardNote } from '../kit/wizard-fields'

interface ViewContext extends BasicsContext {
  query: string
  label: string
}

export const viewWizard: WizardDefinition<ViewContext> = {
  // The query can come from the prefill, so that the user doesn't have to enter it again.
  makeContext: (prefill) => ({
    ...basicsContext(prefill),
    query: prefillTarget(prefill, 'AxQuery'),
    label: '',
  }),
  steps: [
    basicsStep('View', 'AxView'),
    {
      id: 'query',
      title: 'Query',
      render: (container, context) =>
        container.append(
          nameField(trimmed(bind(context, 'query')), 'Query', 'e.g. MyWizardQuery', () => ({
            types: ['AxQuery'],
          })),
          optionalLabelField(context),
          wizardNote('The view scaffolds over the query with the five standard field groups, all empty.'),
          wizardNote(
            "Not in this wizard: view field projections, mappings, indexes, title fields, view methods — add them in the view's XML after create.",
          ),
        ),
      // The query is an element that the view refers to, not one that the wizard creates, hence
      // the check for an existing name.
      validate: ({ query }) => validateExistingName(query, 'query', 'Query name'),
      // Uses the same field ID as the validation, so both concern the same input.
      references: ({ query }) => [{ fieldId: 'query', name: query, types: ['AxQuery'] }],
    },
  ],
  buildParams: ({ name, query, label }) => ({ name, query, label: unlessBlank(label) }),
}
