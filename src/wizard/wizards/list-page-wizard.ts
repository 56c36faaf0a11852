/*
 * Gathers the table, grid columns and action buttons of a list page and expresses them as form
 * build parameters with the pattern fixed to 'listPage'. The table step comes before the grid step
 * because column suggestions and references are tied to the chosen table.
 */
import { basicsStep } from '../kit/basics-step'
import { prefillTarget, type WizardDefinition } from '../kit/wizard-definition'
import { bind, checkboxField, nameListField, wizardNote } from '../kit/wizard-fields'
import {
  commonFormParams,
  type FormContext,
  fieldReferences,
  INDEX_NOTE,
  menuItemStep,
  tableFormContext,
  tableStep,
  validateGridFields,
} from './form-steps'

interface ListPageWizardState extends FormContext {
  table: string
  gridFields: string[]
  actionNew: boolean
  actionDelete: boolean
  actionEdit: boolean
}

export const listPageWizard: WizardDefinition<ListPageWizardState> = {
  makeContext: (prefill) => ({
    ...tableFormContext(prefill),
    table: prefillTarget(prefill, 'AxTable'),
    gridFields: [],
    actionNew: true,
    actionDelete: true,
    actionEdit: true,
  }),
  steps: [
    basicsStep('List page', 'AxForm'),
    tableStep('primaryTable', 'table', 'Primary table', INDEX_NOTE),
    {
      id: 'gridFields',
      title: 'Grid fields',
      // The table is read when suggestions are asked for, not when the field is drawn.
      render: (container, context) =>
        container.append(
          nameListField(
            bind(context, 'gridFields'),
            'Grid columns',
            'comma-separated field names on the primary table',
            () => ({ of: context.table }),
          ),
          wizardNote(INDEX_NOTE),
        ),
      validate: ({ gridFields }) => validateGridFields(gridFields, 'Add at least one grid field.'),
      // Columns aren't cleared when the table changes; they are then referenced against the new
      // table.
      references: ({ table, gridFields }) => fieldReferences('gridFields', table, gridFields),
    },
    {
      id: 'actionPane',
      title: 'ActionPane',
      render: (container, context) =>
        container.append(
          checkboxField(bind(context, 'actionNew'), 'New button (default)'),
          checkboxField(bind(context, 'actionDelete'), 'Delete button (default)'),
          checkboxField(bind(context, 'actionEdit'), 'Edit button (default)'),
          wizardNote("The pattern sets the view/edit mode of a list page's grid."),
        ),
    },
    menuItemStep(
      'To place the menu item in a menu as well, leave it out here and create it with New Menu Item afterwards.',
    ),
  ],
  // The single data source bears its table's name, so 'CustTable' gives { name: 'CustTable',
  // table: 'CustTable' }. Grid and quick filter are fixed to on, and the column list is copied so
  // that the result doesn't share the context's array.
  buildParams: (context) => ({
    ...commonFormParams(context),
    pattern: 'listPage',
    dataSources: [{ name: context.table, table: context.table }],
    options: { grid: true, quickFilter: true },
    gridFields: [...context.gridFields],
    actionPane: { new: context.actionNew, delete: context.actionDelete, edit: context.actionEdit },
  }),
}
