/** In the order of the editor actions. Separate from the definitions, which load on first use. */
export const WIZARD_TITLES = {
  table: 'New Table',
  enum: 'New Enum',
  edt: 'New Extended Data Type',
  class: 'New Class',
  form: 'New Form',
  dialog: 'New Dialog',
  listPage: 'New List Page',
  details: 'New Details Form',
  menu: 'New Menu Item',
  query: 'New Query',
  view: 'New View',
  security: 'New Security Privilege',
  report: 'New SSRS Report',
}

export type WizardId = keyof typeof WIZARD_TITLES
