/*
 * Defines the wizard that collects a security privilege: entry points that pair a menu item with a
 * grant, and optionally a duty that references the privilege. One constant supplies the first row,
 * the rows added later and the values that are left out of the request. The steps work on a shared
 * context, and ids made of list, row index and property tie issues and references to their
 * controls.
 */
import { withNameEnd } from '@tarn-forge/common/xpp-names'
import { SECURITY_GRANTS, SECURITY_OBJECT_TYPES } from '@tarn-forge/scaffolding/builders/security-builder'
import { basicsContext, basicsStep } from '../kit/basics-step'
import { setDefaultName } from '../kit/defaults'
import { createDuplicateCheck, errorIf, validateExistingName, validateXppIdentifier } from '../kit/validation'
import {
  type BasicsContext,
  unlessBlank,
  type WizardDefinition,
  type WizardStep,
} from '../kit/wizard-definition'
import {
  bind,
  LABEL_PLACEHOLDER,
  nameControl,
  optionalFields,
  optionalLabelField,
  rowTableEditor,
  selectControl,
  textField,
  trimmed,
  wizardNote,
} from '../kit/wizard-fields'

interface SecurityContext extends BasicsContext {
  label: string
  description: string
  /**
   * The keys come from the default entry point, so a property added there becomes part of the row
   * type as well.
   */
  entryPoints: Record<keyof typeof DEFAULT_ENTRY_POINT, string>[]
  dutyEnabled: boolean
  dutyName: string
  dutyLabel: string
}

/** Object type and grant are also the builder's defaults. */
const DEFAULT_ENTRY_POINT = { objectName: '', objectType: 'MenuItemDisplay', grant: 'Read' }

const entryPointsStep: WizardStep<SecurityContext> = {
  id: 'entryPoints',
  title: 'Entry points',
  // The copy matters because edits are written into the row. Pushing the constant itself would
  // change the defaults for later rows and for the comparison in `buildParams`.
  onEnter({ entryPoints }) {
    if (entryPoints.length === 0) entryPoints.push({ ...DEFAULT_ENTRY_POINT })
  },
  render: (container, { entryPoints }) =>
    container.append(
      wizardNote('Each entry point secures one menu item with one grant level (Read by default).'),
      rowTableEditor({
        listId: 'entryPoints',
        rows: entryPoints,
        addLabel: '+ Add entry point',
        newRow: () => ({ ...DEFAULT_ENTRY_POINT }),
        // The element type is worked out when the function is called, so suggestions follow the
        // selected object type: `MenuItemDisplay` becomes `AxMenuItemDisplay`. The step's
        // references build the type the same way, and the two have to agree.
        renderRow: (cell) => [
          nameControl(trimmed(cell('objectName')), 'Menu item name', () => ({
            types: [`Ax${cell('objectType').get()}`],
          })),
          selectControl(cell('objectType'), 'Object type', SECURITY_OBJECT_TYPES),
          selectControl(cell('grant'), 'Grant', SECURITY_GRANTS),
        ],
      }),
    ),
  validate({ entryPoints }) {
    // Compares menu item names alone, so the same name with another object type or grant counts as
    // a duplicate too. The later row gets the issue.
    const isDuplicate = createDuplicateCheck()
    return entryPoints.flatMap(({ objectName }, index) => {
      const fieldId = `entryPoints.${index}.objectName`
      return [
        ...validateExistingName(objectName, fieldId, `Entry point #${index + 1} menu item`),
        ...errorIf(isDuplicate(objectName), fieldId, `Duplicate entry point "${objectName}".`),
      ]
    })
  },
  references: ({ entryPoints }) =>
    entryPoints.map(({ objectName, objectType }, index) => ({
      fieldId: `entryPoints.${index}.objectName`,
      name: objectName,
      types: [`Ax${objectType}`],
    })),
}

export const securityPrivilegeWizard: WizardDefinition<SecurityContext> = {
  makeContext: (prefill) => ({
    ...basicsContext(prefill),
    label: '',
    description: '',
    entryPoints: [],
    dutyEnabled: false,
    dutyName: '',
    dutyLabel: '',
  }),
  steps: [
    basicsStep('Privilege', 'AxSecurityPrivilege', {
      extraFields: (context) => [
        optionalLabelField(context),
        textField(bind(context, 'description'), 'Description (optional)', LABEL_PLACEHOLDER),
      ],
    }),
    entryPointsStep,
    {
      id: 'duty',
      title: 'Duty',
      // The default waits until this step is entered, because the privilege name it derives from
      // is given in the first step.
      onEnter: (context) => setDefaultName(context, 'dutyName', withNameEnd(context.name, 'Duty')),
      render: (container, context) =>
        container.append(
          ...optionalFields(
            bind(context, 'dutyEnabled'),
            'Co-generate a duty that references this privilege',
            textField(trimmed(bind(context, 'dutyName')), 'Duty name'),
            textField(bind(context, 'dutyLabel'), 'Duty label (optional)', LABEL_PLACEHOLDER),
          ),
          wizardNote(
            "Not in this wizard: data entity permissions, direct access permissions, form control overrides, entry-point Forms subtrees, sub-duties and security role assignment — add them in the element's XML after create.",
          ),
        ),
      // The duty name matters only while the duty is enabled, which is also the condition for
      // sending it.
      validate: ({ dutyEnabled, dutyName }) =>
        dutyEnabled ? validateXppIdentifier(dutyName, 'dutyName', 'Duty name') : [],
    },
  ],
  // Values equal to the defaults are sent as undefined and left to the builder. A row with
  // `MenuItemDisplay` and `Read` sends just its object name; with another grant it sends the name
  // and that grant. The constant must therefore keep matching the builder's defaults.
  buildParams: (context) => ({
    name: context.name,
    label: unlessBlank(context.label),
    description: unlessBlank(context.description),
    entryPoints: context.entryPoints.map(({ objectName, objectType, grant }) => ({
      objectName,
      objectType: objectType === DEFAULT_ENTRY_POINT.objectType ? undefined : objectType,
      grant: grant === DEFAULT_ENTRY_POINT.grant ? undefined : grant,
    })),
    duty: context.dutyEnabled ? { name: context.dutyName, label: unlessBlank(context.dutyLabel) } : undefined,
  }),
}
