/*
 * Defines the wizard for a dialog form and, if wanted, the source of a controller class to go with
 * it. The flavor picked early steers later steps: it decides whether a field row is seeded,
 * whether leftover fields draw a warning, and what default the controller switch gets. Field rows
 * serve two outputs in buildParams, the dialog's own fields and one parm method per typed field.
 * The controller's name is worked out in a single helper, so validation and generation agree on
 * it.
 */
import { withNameEnd } from '@tarn-forge/common/xpp-names'
import { FORM_BUTTON_SETS } from '@tarn-forge/scaffolding/builders/form-params'
import { basicsContext, basicsStep } from '../kit/basics-step'
import { isChanged, setDefault } from '../kit/defaults'
import { FIELD_TYPE_ELEMENTS, suggestFieldTypes } from '../kit/edt-type-box'
import {
  createDuplicateCheck,
  errorIf,
  fieldLabel,
  validateExistingName,
  validateOptionalIdentifier,
  validateXppIdentifier,
  warningIf,
} from '../kit/validation'
import { prefillParam, unlessBlank, type WizardDefinition } from '../kit/wizard-definition'
import {
  bind,
  nameControl,
  optionalFields,
  rowTableEditor,
  selectField,
  textControl,
  textField,
  wizardNote,
} from '../kit/wizard-fields'
import {
  BUTTON_SET_CHOICES,
  commonFormParams,
  FORM_DEFAULTS,
  type FormContext,
  INDEX_NOTE,
  menuItemFields,
  validateMenuItem,
} from './form-steps'

interface DialogField {
  name: string
  edt: string
  label: string
}

interface DialogWizardState extends FormContext {
  flavor: string
  fields: DialogField[]
  buttonSet: string
  controller: boolean
  controllerName: string
}

/**
 * Serves as the choice list, the filter for a prefilled flavor and the validator's allowed set, so
 * a flavor added here is accepted in all three places.
 */
const DIALOG_FLAVORS = ['simple', 'parameter', 'progress']

export const dialogWizard: WizardDefinition<DialogWizardState> = {
  makeContext(prefill) {
    // A missing or unknown prefilled flavor falls back to "parameter", which in turn switches the
    // controller on below.
    const flavor = DIALOG_FLAVORS.find((known) => known === prefillParam(prefill, 'flavor')) ?? 'parameter'
    return {
      ...basicsContext(prefill),
      ...FORM_DEFAULTS,
      flavor,
      fields: [],
      buttonSet: 'okCancel',
      controller: flavor === 'parameter',
      controllerName: '',
    }
  },
  steps: [
    basicsStep('Dialog', 'AxForm'),
    {
      id: 'flavor',
      title: 'Dialog flavor',
      render: (container, context) =>
        container.append(
          selectField(bind(context, 'flavor'), 'Flavor', DIALOG_FLAVORS),
          wizardNote(
            'simple = a confirm prompt; parameter = fields + a controller class; progress = a progress dialog scaffold.',
          ),
          textField(bind(context, 'caption'), 'Dialog caption (optional)'),
        ),
      validate: ({ flavor }) => errorIf(!DIALOG_FLAVORS.includes(flavor), 'flavor', 'Pick a dialog flavor.'),
    },
    {
      id: 'fields',
      title: 'Fields',
      // Runs on entry because the flavor may have changed since the last visit. For the other
      // flavors it drops the rows that isChanged does not report, so an untouched seeded row can't
      // block the step with name errors. The filtered copy is computed before splice empties the
      // array, and the array itself stays the same object for everything that holds it.
      onEnter({ flavor, fields }) {
        if (flavor !== 'parameter') fields.splice(0, fields.length, ...fields.filter(isChanged))
        else if (fields.length === 0) fields.push(newDialogFieldRow())
      },
      render: (container, { fields }) =>
        container.append(
          wizardNote(`One row per dialog parameter. ${INDEX_NOTE}`),
          rowTableEditor({
            listId: 'fields',
            rows: fields,
            addLabel: '+ Add field',
            newRow: newDialogFieldRow,
            renderRow: (cell) => [
              textControl(cell('name'), 'Field name'),
              nameControl(cell('edt'), 'EDT type', suggestFieldTypes),
              textControl(cell('label'), 'Label (optional)'),
            ],
          }),
        ),
      validate: validateDialogFields,
      // Takes in every row in order, including those without a type, so the index in each id
      // matches the row on screen.
      references: ({ fields }) =>
        fields.map(({ edt }, index) => ({
          fieldId: `fields.${index}.edt`,
          name: edt,
          types: FIELD_TYPE_ELEMENTS,
        })),
    },
    {
      id: 'buttons',
      title: 'Buttons',
      render: (container, context) =>
        container.append(
          selectField(bind(context, 'buttonSet'), 'Button set', BUTTON_SET_CHOICES),
          wizardNote(
            'The dialog gets an OK/Cancel or a Yes/No pair of buttons. Change their captions in the form designer after create.',
          ),
          ...menuItemFields(context, 'Generate a menu item for the dialog', 'dialog'),
        ),
      validate: (context) => [
        ...errorIf(
          !FORM_BUTTON_SETS.some((set) => set === context.buttonSet),
          'buttonSet',
          'Pick a button set.',
        ),
        ...validateMenuItem(context),
      ],
    },
    {
      id: 'code',
      title: 'Code',
      // The default set in makeContext came from the initial flavor, so it is worked out again
      // here from the flavor now chosen.
      onEnter: (context) => setDefault(context, 'controller', context.flavor === 'parameter'),
      render: (container, context) =>
        container.append(
          ...optionalFields(
            bind(context, 'controller'),
            'Generate a controller class (main / run / parm per field)',
            textField(bind(context, 'controllerName'), 'Controller class name (blank = <Dialog>Controller)'),
          ),
          wizardNote(
            'RunBase-style skeleton: static main constructs and runs the class; run() holds the post-dialog action; each field gets a parm method.',
          ),
        ),
      validate: validateController,
    },
  ],
  // Names and types are trimmed first, so a row whose name is only blanks is dropped before
  // methods are generated from it. The class name and methods are computed even with the
  // controller switched off, but reach the result only when it is on. An empty field list becomes
  // undefined.
  buildParams(context) {
    const fields = context.fields
      .map(({ name, edt, label }) => ({ name: name.trim(), edt: edt.trim(), label: unlessBlank(label) }))
      .filter(({ name }) => name)
    const className = dialogControllerName(context)
    const methods = controllerMethodSources(className, fields).map((source) => ({ source }))
    return {
      ...commonFormParams(context),
      pattern: 'dialog',
      dataSources: [],
      options: { buttonSet: context.buttonSet },
      fields: fields.length > 0 ? fields : undefined,
      controller: context.controller ? { name: className, flavor: 'plain', methods } : undefined,
    }
  },
}

function newDialogFieldRow(): DialogField {
  return { name: '', edt: '', label: '' }
}

/**
 * A typed name wins after trimming; a blank one is derived from the form name through withNameEnd.
 */
function dialogControllerName({ name, controllerName }: DialogWizardState): string {
  return controllerName.trim() || withNameEnd(name.trim(), 'Controller')
}

/**
 * Having no fields is an error for the parameter flavor, while having some is just a warning for
 * the others. The row checks run for every flavor, so rows kept after a flavor change must still
 * have valid names and types.
 */
function validateDialogFields({ flavor, fields }: DialogWizardState) {
  const hasParameters = flavor === 'parameter'
  const isDuplicate = createDuplicateCheck()
  return [
    ...errorIf(
      hasParameters && fields.length === 0,
      undefined,
      'A Parameter dialog needs at least one field (name + EDT type).',
    ),
    ...warningIf(
      !hasParameters && fields.length > 0,
      undefined,
      `Fields apply to Parameter dialogs — the ${flavor} flavor ignores them.`,
    ),
    ...fields.flatMap(({ name, edt }, index) => [
      ...validateXppIdentifier(name, `fields.${index}.name`, `Field #${index + 1} name`),
      ...errorIf(isDuplicate(name), `fields.${index}.name`, `Duplicate field name "${name}".`),
      ...validateExistingName(edt, `fields.${index}.edt`, `${fieldLabel(name, index)} EDT type`),
    ]),
  ]
}

/**
 * With the controller off, the name checks are skipped, since no class will be built, and a
 * warning is returned instead. Otherwise the effective name is compared with the form name
 * ignoring case, because X++ identifiers are case-insensitive: form "MyDialog" and controller
 * "mydialog" clash.
 */
function validateController(context: DialogWizardState) {
  if (!context.controller) {
    return warningIf(true, undefined, "No controller class — wire the dialog's logic by hand after create.")
  }
  const isFormName = dialogControllerName(context).toLowerCase() === context.name.trim().toLowerCase()
  return [
    ...validateOptionalIdentifier(context.controllerName, 'controllerName', 'Controller class name'),
    ...errorIf(isFormName, 'controllerName', 'Controller class name must differ from the dialog form name.'),
  ]
}

/**
 * Emits main first, then run, then the parm methods in field order. A field without a type is left
 * out, as the signature needs one. Line breaks and indentation inside the templates end up in the
 * generated source, so reformatting them changes the output.
 */
function controllerMethodSources(className: string, fields: { name: string; edt: string }[]): string[] {
  const main = `public static void main(Args _args)
{
    ${className} controller = new ${className}();

    controller.run();
}`
  const run = `public void run()
{
    // TODO: implement the post-dialog action.
}`
  return [main, run, ...fields.filter(({ edt }) => edt).map(({ name, edt }) => parmMethod(name, edt))]
}

/**
 * Lowercases just the first letter for the argument and leaves the method name as typed. Name
 * FromDate with type TransDate gives "public TransDate parmFromDate(TransDate _fromDate)"; name
 * qty gives parmqty with argument _qty.
 */
function parmMethod(name: string, edt: string): string {
  const argument = `_${name.charAt(0).toLowerCase()}${name.slice(1)}`
  return `public ${edt} parm${name}(${edt} ${argument})
{
    // RunBase-style parm: add a class member for ${name} and store the value.
    return ${argument};
}`
}
