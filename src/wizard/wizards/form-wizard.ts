/*
 * Collects a form's pattern, data sources, layout options and optional menu item, and turns them
 * into build parameters. The pattern steers the later steps: layoutFields draws only the options
 * that belong to it, and layoutOptions sends only those. Step order matters because defaults are
 * derived on entering a step from earlier answers: the caption comes from the first data source
 * and the menu item's name from the form's name.
 */
import { isRecord } from '@tarn-forge/common/type-guards'
import {
  DEFAULT_DETAILS_TAB_NAME,
  FORM_DEFAULT_CLASS_DECLARATION,
  type FormPatternKey,
  WIZARD_FORM_PATTERNS,
} from '@tarn-forge/scaffolding/builders/form-params'
import { oneOf, usableText } from '@tarn-forge/scaffolding/builders/params'
import type { WizardPrefill } from '../../dom/page-events'
import { basicsContext, basicsStep } from '../kit/basics-step'
import { markChanged, setDefault, setDefaultName } from '../kit/defaults'
import { createDuplicateCheck, errorIf, validateExistingName, validateXppIdentifier } from '../kit/validation'
import { prefillParam, prefillTarget, unlessBlank, type WizardDefinition } from '../kit/wizard-definition'
import {
  bind,
  checkboxField,
  LABEL_PLACEHOLDER,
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
  DATA_SOURCE_TYPES,
  FORM_DEFAULTS,
  type FormContext,
  suggestDataSources,
} from './form-steps'
import { patternCards } from './pattern-cards'

/**
 * Names must be unique but tables needn't be, so one table can occur twice under two names.
 */
interface DataSourceRow {
  name: string
  table: string
}

interface FormWizardState extends FormContext {
  label: string
  pattern: FormPatternKey
  dataSources: DataSourceRow[]
  /**
   * Used by both 'dialog' and 'none', so a choice made under one pattern carries over to the
   * other.
   */
  gridOption: boolean
  quickFilter: boolean
  detailsTabName: string
  buttonSet: string
  classDeclaration: string
}

export const formWizard: WizardDefinition<FormWizardState> = {
  // menuItem has to follow the FORM_DEFAULTS spread, since it replaces the true found there. A
  // missing or unknown pattern falls back to 'dialog'.
  makeContext: (prefill) => ({
    ...basicsContext(prefill),
    ...FORM_DEFAULTS,
    menuItem: false,
    label: prefillParam(prefill, 'label') ?? '',
    pattern: oneOf(WIZARD_FORM_PATTERNS, prefillParam(prefill, 'pattern')) ?? 'dialog',
    dataSources: initialDataSources(prefill),
    gridOption: false,
    quickFilter: true,
    detailsTabName: DEFAULT_DETAILS_TAB_NAME,
    buttonSet: 'okCancel',
    classDeclaration: FORM_DEFAULT_CLASS_DECLARATION,
  }),
  steps: [
    basicsStep('Form', 'AxForm'),
    {
      id: 'pattern',
      title: 'Pattern',
      render: (container, context) =>
        container.append(
          wizardNote('The generated form conforms to the chosen pattern; the preview shows its controls.'),
          patternCards(bind(context, 'pattern')),
        ),
      validate: ({ pattern }) =>
        errorIf(!WIZARD_FORM_PATTERNS.includes(pattern), 'pattern', 'Pick a form pattern.'),
    },
    {
      id: 'dataSources',
      title: 'Data sources',
      render: (container, context) =>
        container.append(
          wizardNote(
            'Tables this form works with. The first (primary) source feeds the grid binding, the design data source and the default caption.',
          ),
          dataSourceEditor(context),
        ),
      validate: validateFormDataSources,
      references: ({ dataSources }) =>
        dataSources.map(({ table }, index) => ({
          fieldId: `dataSources.${index}.table`,
          name: table,
          types: DATA_SOURCE_TYPES,
        })),
    },
    {
      id: 'layout',
      title: 'Initial layout',
      // Done on entry because the data sources can have changed since the last visit. Only the
      // first row counts, and an empty list gives an empty caption default.
      onEnter(context) {
        setDefault(context, 'caption', context.dataSources[0]?.table.trim() ?? '')
        setDefaultName(context, 'detailsTabName', DEFAULT_DETAILS_TAB_NAME)
      },
      render: (container, context) =>
        container.append(
          textField(bind(context, 'caption'), 'Form caption (optional)', 'Defaults to the primary table'),
          ...layoutFields(context),
        ),
      // The tab name has a field only under 'detailsMaster', so under other patterns leftover text
      // must not block the step.
      validate: ({ pattern, detailsTabName }) =>
        pattern === 'detailsMaster'
          ? validateXppIdentifier(detailsTabName, 'detailsTabName', 'Details tab name')
          : [],
    },
    {
      id: 'extras',
      title: 'Extras',
      onEnter: (context) => setDefaultName(context, 'menuItemName', context.name),
      render: (container, context) =>
        container.append(
          ...optionalFields(
            bind(context, 'menuItem'),
            'Also create a display menu item for this form',
            textField(bind(context, 'menuItemName'), 'Menu item name', 'Default = the form name'),
            textField(bind(context, 'menuItemLabel'), 'Menu item label (optional)', LABEL_PLACEHOLDER),
          ),
          textField(
            bind(context, 'classDeclaration'),
            'classDeclaration (after public class <name>)',
            FORM_DEFAULT_CLASS_DECLARATION,
          ),
          wizardNote(
            'The menu item lands in AxMenuItemDisplay/ next to the form and points at it (object type Form).',
          ),
        ),
      validate: ({ menuItem, menuItemName, classDeclaration }) => [
        ...(menuItem ? validateXppIdentifier(menuItemName, 'menuItemName', 'Menu item name') : []),
        ...errorIf(
          !classDeclaration.trim(),
          'classDeclaration',
          `classDeclaration cannot be empty (use "${FORM_DEFAULT_CLASS_DECLARATION}").`,
        ),
      ],
    },
  ],
  // The class declaration is sent only if it differs from the default after trimming, so an
  // untouched field becomes undefined. Data sources are copied into new objects with just name and
  // table.
  buildParams(context) {
    const declaration = context.classDeclaration.trim()
    return {
      ...commonFormParams(context),
      label: unlessBlank(context.label),
      pattern: context.pattern,
      dataSources: context.dataSources.map(({ name, table }) => ({ name, table })),
      options: layoutOptions(context),
      classDeclaration: declaration === FORM_DEFAULT_CLASS_DECLARATION ? undefined : unlessBlank(declaration),
    }
  },
}

/**
 * An array in the prefill's params wins over the table the wizard was opened from, even if it is
 * empty. Entries that aren't records or lack a table are dropped. For example, { table: '
 * SalesTable ' } becomes a row with both name and table 'SalesTable'.
 */
function initialDataSources(prefill: WizardPrefill): DataSourceRow[] {
  const given = prefill.params?.dataSources
  const entries = Array.isArray(given)
    ? given.filter(isRecord)
    : [{ table: prefillTarget(prefill, 'AxTable') }]
  // Only a name that came with the entry is marked as changed. One copied from the table is not,
  // which keeps the two apart when dataSourceEditor later calls setDefaultName on the row.
  return entries.flatMap((entry: Record<string, unknown>) => {
    const table = usableText(entry.table)?.trim()
    if (!table) return []
    const name = usableText(entry.name)?.trim()
    const row = { name: name ?? table, table }
    if (name) markChanged(row, 'name')
    return row
  })
}

function dataSourceEditor(context: FormWizardState): HTMLElement {
  return rowTableEditor<DataSourceRow>({
    listId: 'dataSources',
    rows: context.dataSources,
    addLabel: '+ Add data source',
    newRow: () => ({ name: '', table: '' }),
    renderRow(cell, row) {
      const nameInput = textControl(cell('name'), 'Data source name (default = table)')
      // A change of table also derives the row's name. Nothing here redraws the row, so the name
      // input gets its new text by hand; setting value from code fires no input event.
      const table = cell('table', () => {
        setDefaultName(row, 'name', row.table.trim())
        nameInput.value = row.name
      })
      return [nameControl(table, 'Table (e.g. SalesTable)', suggestDataSources), nameInput]
    },
  })
}

/**
 * No rows means no issues, so a form without data sources passes.
 */
function validateFormDataSources({ dataSources }: FormWizardState) {
  const isDuplicate = createDuplicateCheck()
  return dataSources.flatMap(({ name, table }, index) => {
    const [id, label] = [`dataSources.${index}`, `Data source #${index + 1}`]
    // The comparison ignores case, so 'salestable' over 'SalesTable' is checked as an existing
    // name. Anything else, such as 'SalesTable_1', has to pass as an X++ identifier of its own.
    const validateName =
      name.toLowerCase() === table.toLowerCase() ? validateExistingName : validateXppIdentifier
    return [
      ...validateExistingName(table, `${id}.table`, `${label} table`),
      ...validateName(name, `${id}.name`, `${label} name`),
      ...errorIf(isDuplicate(name), `${id}.name`, `Duplicate data source name "${name}".`),
    ]
  })
}

/**
 * The cases have to agree with layoutOptions: a field drawn for a pattern that has no entry there
 * would not reach the result.
 */
function layoutFields(context: FormWizardState): HTMLElement[] {
  switch (context.pattern) {
    case 'dialog':
      return [
        selectField(bind(context, 'buttonSet'), 'Dialog buttons', BUTTON_SET_CHOICES),
        checkboxField(bind(context, 'gridOption'), 'Include a grid in the content group'),
      ]
    case 'listPage':
      return [checkboxField(bind(context, 'quickFilter'), 'Quick filter (find-as-you-type over the grid)')]
    case 'detailsMaster':
      return [textField(bind(context, 'detailsTabName'), 'Details tab name')]
    case 'none':
      return [checkboxField(bind(context, 'gridOption'), 'Include a grid over the primary data source')]
    default:
      return [
        wizardNote(
          "This pattern's required layout is fully scaffolded — refine it in the form designer after create.",
        ),
      ]
  }
}

function layoutOptions({
  pattern,
  gridOption: grid,
  buttonSet,
  quickFilter,
  detailsTabName,
}: FormWizardState) {
  // With the defaults, 'listPage' gives { quickFilter: true }. Patterns without an entry give
  // undefined, in line with the note that layoutFields shows for them.
  const options: Partial<Record<FormPatternKey, object>> = {
    dialog: { grid, buttonSet },
    listPage: { quickFilter },
    detailsMaster: { detailsTabName },
    none: { grid },
  }
  return options[pattern]
}
