import { V55_EDT_BASE_TYPES } from '@tarn-forge/scaffolding/builders/edt-builder'
import { basicsContext, basicsStep } from '../kit/basics-step'
import { errorIf, validateExistingName, validateOptionalIdentifier } from '../kit/validation'
import {
  type BasicsContext,
  prefillParam,
  unlessBlank,
  type WizardDefinition,
} from '../kit/wizard-definition'
import { bind, optionalLabelField, selectField, textField, trimmed, wizardNote } from '../kit/wizard-fields'

interface EdtContext extends BasicsContext {
  baseType: string
  stringSize: string
  extends: string
  label: string
  helpText: string
  configurationKey: string
}

export const DEFAULT_STRING_SIZE = '10'

export const edtWizard: WizardDefinition<EdtContext> = {
  id: 'edt',
  makeContext: (prefill) => ({
    ...basicsContext(prefill),
    baseType: prefillParam(prefill, 'baseType') ?? 'string',
    stringSize: DEFAULT_STRING_SIZE,
    extends: '',
    label: '',
    helpText: '',
    configurationKey: '',
  }),
  steps: [
    basicsStep('EDT'),
    {
      id: 'family',
      title: 'Type family',
      render: (container, context) =>
        container.append(
          selectField(bind(context, 'baseType'), 'Base type', V55_EDT_BASE_TYPES),
          wizardNote('The base type decides which family properties the next step shows.'),
        ),
      validate: ({ baseType }) =>
        errorIf(
          !V55_EDT_BASE_TYPES.some((choice) => choice === baseType),
          'baseType',
          'Pick a base type family.',
        ),
    },
    {
      id: 'familyProps',
      title: 'Family properties',
      render: (container, context) =>
        container.append(
          context.baseType === 'string'
            ? textField(trimmed(bind(context, 'stringSize')), 'String size')
            : wizardNote(`No family-specific properties for ${context.baseType} EDTs.`),
          textField(trimmed(bind(context, 'extends')), 'Extends (base EDT, optional)', 'e.g. SalesIdBase'),
        ),
      validate: ({ baseType, stringSize, extends: baseEdt }) => [
        ...errorIf(
          baseType === 'string' && !/^0*[1-9]\d*$/.test(stringSize),
          'stringSize',
          'String size must be a positive integer.',
        ),
        ...(baseEdt ? validateExistingName(baseEdt, 'extends', 'Base EDT') : []),
      ],
    },
    {
      id: 'documentation',
      title: 'Label & help',
      render: (container, context) =>
        container.append(
          optionalLabelField(context),
          textField(bind(context, 'helpText'), 'Help text (optional)'),
          textField(bind(context, 'configurationKey'), 'Configuration key (optional)'),
        ),
      validate: ({ configurationKey }) =>
        validateOptionalIdentifier(configurationKey, 'configurationKey', 'Configuration key'),
    },
  ],
  buildParams: (context) => ({
    name: context.name,
    baseType: context.baseType,
    stringSize: context.baseType === 'string' ? context.stringSize : undefined,
    extends: unlessBlank(context.extends),
    label: unlessBlank(context.label),
    helpText: unlessBlank(context.helpText),
    configurationKey: unlessBlank(context.configurationKey),
  }),
}
