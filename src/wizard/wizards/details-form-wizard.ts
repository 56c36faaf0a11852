/*
 * Defines the wizard for a form with a master grid on top and tabbed detail sections below it. The
 * steps fill one context in turn: basics, master table, detail sections, grid fields, menu item.
 * The master table chosen early is read again by the grid field step, both for suggestions and for
 * reference checks. At the end buildParams merges the master table and the section tables into one
 * list of data sources without repeats, while the sections keep their own table names.
 */
import { basicsStep } from '../kit/basics-step'
import { createDuplicateCheck, errorIf, validateExistingName, validateXppIdentifier } from '../kit/validation'
import { prefillTarget, type WizardDefinition } from '../kit/wizard-definition'
import {
  bind,
  nameControl,
  nameListField,
  rowTableEditor,
  textControl,
  textField,
  wizardNote,
} from '../kit/wizard-fields'
import {
  commonFormParams,
  DATA_SOURCE_TYPES,
  type FormContext,
  fieldReferences,
  INDEX_NOTE,
  menuItemStep,
  suggestDataSources,
  tableFormContext,
  tableStep,
  validateGridFields,
} from './form-steps'

interface DetailsFormWizardState extends FormContext {
  masterTable: string
  detailSections: { name: string; table: string }[]
  gridFields: string[]
  detailsTabName: string
}

export const detailsFormWizard: WizardDefinition<DetailsFormWizardState> = {
  makeContext: (prefill) => ({
    ...tableFormContext(prefill),
    masterTable: prefillTarget(prefill, 'AxTable'),
    detailSections: [],
    gridFields: [],
    detailsTabName: 'Details',
  }),
  steps: [
    basicsStep('Details form', 'AxForm'),
    tableStep('masterTable', 'masterTable', 'Master table', INDEX_NOTE),
    {
      id: 'detailSections',
      title: 'Detail sections',
      // Seeds one blank row so the editor doesn't open empty. Rows already entered are kept when
      // the user comes back to the step, and the push changes the context's own array, which the
      // editor is then given.
      onEnter({ detailSections }) {
        if (detailSections.length === 0) detailSections.push(newDetailSection())
      },
      render: (container, { detailSections }) =>
        container.append(
          wizardNote(
            "One row per tab in the details section. Related table blank = a free group. Links between the detail data sources are left empty — add them in the form's XML after create.",
          ),
          rowTableEditor({
            listId: 'sections',
            rows: detailSections,
            addLabel: '+ Add section',
            newRow: newDetailSection,
            renderRow: (cell) => [
              textControl(cell('name'), 'Tab name'),
              nameControl(cell('table'), 'Related table (optional)', suggestDataSources),
            ],
          }),
        ),
      validate: validateDetailSections,
      // Field ids start with the listId "sections", not with the context key "detailSections"; the
      // validator below builds the same ids. Blank tables are passed on too, so indexes stay
      // aligned with the rows.
      references: ({ detailSections }) =>
        detailSections.map(({ table }, index) => ({
          fieldId: `sections.${index}.table`,
          name: table,
          types: DATA_SOURCE_TYPES,
        })),
    },
    {
      id: 'gridFields',
      title: 'Grid/header fields',
      // The master table is supplied through a callback, so it is read from the context at the
      // time of the call and not fixed when the step is drawn.
      render: (container, context) =>
        container.append(
          nameListField(
            bind(context, 'gridFields'),
            'Header grid columns',
            'comma-separated field names on the master table',
            () => ({ of: context.masterTable }),
          ),
          wizardNote(INDEX_NOTE),
          textField(bind(context, 'detailsTabName'), 'Details tab name'),
        ),
      validate: ({ gridFields, detailsTabName }) => [
        ...validateGridFields(gridFields, 'Add at least one header grid field.'),
        ...validateXppIdentifier(detailsTabName, 'detailsTabName', 'Details tab name'),
      ],
      references: ({ masterTable, gridFields }) => fieldReferences('gridFields', masterTable, gridFields),
    },
    menuItemStep(
      'To place the menu item in a menu as well, leave it out here and create it with New Menu Item afterwards.',
    ),
  ],
  buildParams(context) {
    // A table of blanks becomes undefined, which marks a free group and lets the data source list
    // skip it.
    const sections = context.detailSections.map(({ name, table }) => ({
      name,
      table: table.trim() || undefined,
    }))
    // The check remembers names it has seen, so the filter keeps the first occurrence and the
    // order matters: the master table leads. With master Orders and section tables Lines, blank,
    // Orders and Lines, the data sources are Orders and Lines, while all four sections remain.
    const isDuplicate = createDuplicateCheck()
    // Falling back to an empty array makes flatMap drop sections that have no table.
    const tables = [context.masterTable, ...sections.flatMap(({ table }) => table ?? [])]
    return {
      ...commonFormParams(context),
      pattern: 'detailsMaster',
      dataSources: tables.filter((table) => !isDuplicate(table)).map((table) => ({ name: table, table })),
      options: { grid: true, detailsTabName: context.detailsTabName },
      gridFields: [...context.gridFields],
      detailSections: sections,
    }
  },
}

/**
 * Used both for the seeded first row and for the add button, so each caller gets a separate
 * object.
 */
function newDetailSection() {
  return { name: '', table: '' }
}

/**
 * Combines a step-level error, which has no field id, with errors tied to single rows. The table
 * is checked only when it holds more than blanks, the same test by which buildParams decides
 * between a table and a free group.
 */
function validateDetailSections({ detailSections }: DetailsFormWizardState) {
  const isDuplicate = createDuplicateCheck()
  return [
    ...errorIf(
      detailSections.length === 0,
      undefined,
      'Add at least one detail section — a Details Master form needs a details tab below the grid.',
    ),
    ...detailSections.flatMap(({ name, table }, index) => [
      ...validateXppIdentifier(name, `sections.${index}.name`, `Section #${index + 1} name`),
      ...errorIf(isDuplicate(name), `sections.${index}.name`, `Duplicate section name "${name}".`),
      ...(table.trim()
        ? validateExistingName(table, `sections.${index}.table`, `Section "${name}" table`)
        : []),
    ]),
  ]
}
