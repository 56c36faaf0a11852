/*
 * Collects the settings of a new extended data type and turns them into build parameters. The
 * steps share one mutable context: the base type picked in the family step decides which field
 * familyField draws next and which values are checked. Answers for a family that was left again
 * stay in the context, so buildParams filters by base type once more.
 */
import { EDT_BASE_TYPES } from '@tarn-forge/xml-metadata/metadata-record'
import { basicsContext, basicsStep } from '../kit/basics-step'
import { errorIf, validateExistingName, validateOptionalIdentifier } from '../kit/validation'
import {
  type BasicsContext,
  prefillParam,
  unlessBlank,
  type WizardDefinition,
} from '../kit/wizard-definition'
import {
  bind,
  nameField,
  optionalLabelField,
  selectField,
  textField,
  trimmed,
  wizardNote,
} from '../kit/wizard-fields'

interface EdtContext extends BasicsContext {
  baseType: string
  /** Only for the base type "enum". */
  enumType: string
  /**
   * Kept as the text that was typed; it is checked for digits but not converted to a number.
   */
  stringSize: string
  extends: string
  label: string
  helpText: string
  configurationKey: string
}

export const DEFAULT_STRING_SIZE = '10'

export const edtWizard: WizardDefinition<EdtContext> = {
  // A prefilled base type is taken as it comes and only a missing one becomes 'string'; the family
  // step's validation is what rejects a value outside EDT_BASE_TYPES.
  makeContext: (prefill) => ({
    ...basicsContext(prefill),
    baseType: prefillParam(prefill, 'baseType') ?? 'string',
    enumType: '',
    stringSize: DEFAULT_STRING_SIZE,
    extends: '',
    label: '',
    helpText: '',
    configurationKey: '',
  }),
  steps: [
    basicsStep('EDT', 'AxEdt'),
    {
      id: 'family',
      title: 'Type family',
      render: (container, context) =>
        container.append(
          selectField(bind(context, 'baseType'), 'Base type', EDT_BASE_TYPES),
          wizardNote('The base type decides which family properties the next step shows.'),
        ),
      validate: ({ baseType }) =>
        errorIf(
          !EDT_BASE_TYPES.some((choice) => choice === baseType),
          'baseType',
          'Pick a base type family.',
        ),
    },
    {
      id: 'familyProps',
      title: 'Family properties',
      render: (container, context) =>
        container.append(
          familyField(context),
          nameField(
            trimmed(bind(context, 'extends')),
            'Extends (base EDT, optional)',
            'e.g. SalesIdBase',
            () => ({ types: ['AxEdt'] }),
          ),
          wizardNote('An EDT that extends another one has its type, size and enum.'),
        ),
      // With a base EDT the enum may stay blank, since the type is inherited. The size is checked
      // for strings even then: '0', '' and '1.5' fail, while '10' and '010' pass because leading
      // zeros are allowed before a nonzero digit.
      validate: ({ baseType, enumType, stringSize, extends: baseEdt }) => [
        ...(baseType === 'enum' && !baseEdt ? validateExistingName(enumType, 'enumType', 'Enum') : []),
        ...errorIf(
          baseType === 'string' && !/^0*[1-9]\d*$/.test(stringSize),
          'stringSize',
          'String size must be a positive integer.',
        ),
        ...(baseEdt ? validateExistingName(baseEdt, 'extends', 'Base EDT') : []),
      ],
      // The enum's name is blanked for other base types, so an enum typed before the family was
      // changed isn't passed on as a reference.
      references: ({ baseType, enumType, extends: baseEdt }) => [
        { fieldId: 'enumType', name: baseType === 'enum' ? enumType : '', types: ['AxEnum'] },
        { fieldId: 'extends', name: baseEdt, types: ['AxEdt'] },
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
  // Size is sent only for strings and EnumType only for enums. Base type 'enum' with enumType
  // 'NoYes' gives extraProperties { EnumType: 'NoYes' } and an undefined stringSize, even though
  // the context still holds '10'.
  buildParams: (context) => ({
    name: context.name,
    baseType: context.baseType,
    stringSize: context.baseType === 'string' ? context.stringSize : undefined,
    extends: unlessBlank(context.extends),
    label: unlessBlank(context.label),
    helpText: unlessBlank(context.helpText),
    configurationKey: unlessBlank(context.configurationKey),
    extraProperties:
      context.baseType === 'enum' && context.enumType ? { EnumType: context.enumType } : undefined,
  }),
}

function familyField(context: EdtContext): HTMLElement {
  switch (context.baseType) {
    case 'string':
      return textField(trimmed(bind(context, 'stringSize')), 'String size')
    case 'enum':
      return nameField(trimmed(bind(context, 'enumType')), 'Enum', 'e.g. NoYes', () => ({
        types: ['AxEnum'],
      }))
    default:
      return wizardNote(`No family-specific properties for ${context.baseType} EDTs.`)
  }
}
