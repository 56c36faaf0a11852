/*
 * Collects a new enum's properties and its list of elements, then turns them into build
 * parameters. The two flags in the properties step exclude each other, and canBeExtended decides
 * the outcome for both the checkbox and the result. Element rows live in the context's array,
 * which validateElements checks row by row and buildParams copies into new objects.
 */
import { basicsContext, basicsStep } from '../kit/basics-step'
import {
  createDuplicateCheck,
  errorIf,
  validateOptionalIdentifier,
  validateXppIdentifier,
} from '../kit/validation'
import {
  type BasicsContext,
  prefillParam,
  unlessBlank,
  type WizardDefinition,
} from '../kit/wizard-definition'
import {
  appendDependentFields,
  bind,
  checkboxField,
  LABEL_PLACEHOLDER,
  rowTableEditor,
  textControl,
  textField,
  wizardNote,
} from '../kit/wizard-fields'

interface EnumContext extends BasicsContext {
  label: string
  /** Has no effect while `useEnumValue` is set. */
  isExtensible: boolean
  useEnumValue: boolean
  configurationKey: string
  elements: { name: string; label: string; value: string }[]
}

export const enumWizard: WizardDefinition<EnumContext> = {
  makeContext: (prefill) => ({
    ...basicsContext(prefill),
    label: prefillParam(prefill, 'label') ?? '',
    isExtensible: true,
    useEnumValue: false,
    configurationKey: '',
    elements: [],
  }),
  steps: [
    basicsStep('Enum', 'AxEnum'),
    {
      id: 'properties',
      title: 'Properties',
      render: (container, context) =>
        appendDependentFields(container, (redraw) => {
          // Ticking this box has to clear useEnumValue before the redraw; otherwise canBeExtended
          // would stay false and the box would show as off again.
          const isExtensible = bind(context, 'isExtensible', () => {
            if (context.isExtensible) context.useEnumValue = false
            redraw()
          })
          // The extensible box shows the effective state, not the stored flag. Starting from the
          // defaults, ticking 'Use enum value' leaves isExtensible true but shows it as off, and
          // unticking it brings the box back on.
          return [
            textField(bind(context, 'label'), 'Label', LABEL_PLACEHOLDER),
            checkboxField(
              { ...isExtensible, get: () => canBeExtended(context) },
              'Is extensible (default: on)',
            ),
            checkboxField(
              bind(context, 'useEnumValue', redraw),
              'Use enum value (requires Is extensible = off)',
            ),
            textField(bind(context, 'configurationKey'), 'Configuration key (optional)'),
          ]
        }),
      validate: ({ configurationKey }) =>
        validateOptionalIdentifier(configurationKey, 'configurationKey', 'Configuration key'),
    },
    {
      id: 'elements',
      title: 'Elements',
      // A list whose rows were all removed gets the 'None' row again when the step is next
      // entered; a list with rows is left alone.
      onEnter({ elements }) {
        if (elements.length === 0) elements.push({ name: 'None', label: '', value: '' })
      },
      render: (container, { elements }) =>
        container.append(
          wizardNote('One row per enum element. Leave Value blank to auto-assign 0, 1, 2, …'),
          rowTableEditor({
            listId: 'elements',
            rows: elements,
            addLabel: '+ Add element',
            newRow: () => ({ name: '', label: '', value: '' }),
            renderRow: (cell) => [
              textControl(cell('name'), 'Element name'),
              textControl(cell('label'), 'Label (optional)'),
              textControl(cell('value'), 'Value (auto)'),
            ],
          }),
        ),
      validate: validateElements,
    },
  ],
  buildParams: (context) => ({
    name: context.name,
    label: unlessBlank(context.label),
    isExtensible: canBeExtended(context),
    useEnumValue: context.useEnumValue,
    configurationKey: unlessBlank(context.configurationKey),
    elements: context.elements.map(({ name, label, value }) => ({
      name,
      label: unlessBlank(label),
      value: unlessBlank(value.trim()),
    })),
  }),
}

/** The compiler rejects an extensible enum with fixed values. */
function canBeExtended({ isExtensible, useEnumValue }: EnumContext): boolean {
  return isExtensible && !useEnumValue
}

/**
 * An empty list has no row to point at, so its issue carries no field id. Values are trimmed and
 * refused if they hold a non-digit: '-1' and '1.5' fail, '5' passes, and a blank passes because it
 * stands for automatic numbering. Row ids count from 0, labels from 1.
 */
function validateElements({ elements }: EnumContext) {
  // The checker remembers the names it was given, so each validation run needs a new one.
  const isDuplicate = createDuplicateCheck()
  return [
    ...errorIf(elements.length === 0, undefined, 'Add at least one enum element.'),
    ...elements.flatMap(({ name, value }, index) => [
      ...validateXppIdentifier(name, `elements.${index}.name`, `Element #${index + 1} name`),
      ...errorIf(isDuplicate(name), `elements.${index}.name`, `Duplicate element name "${name}".`),
      ...errorIf(
        /\D/.test(value.trim()),
        `elements.${index}.value`,
        `Element "${name}" value must be a non-negative integer.`,
      ),
    ]),
  ]
}
