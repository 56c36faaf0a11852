interface Wizard {
  /** The title of the dialog and of the command in the palette. */
  title: string
  /** A shorter title for the menus. */
  menuTitle?: string
  /** The types of the elements that the wizard creates. The explorer's menus of these types offer it. */
  types: readonly string[]
}

const wizards = {
  table: { title: 'New Table', types: ['AxTable'] },
  enum: { title: 'New Enum', types: ['AxEnum'] },
  edt: { title: 'New Extended Data Type', menuTitle: 'New EDT', types: ['AxEdt'] },
  class: { title: 'New Class', types: ['AxClass', 'AxClassExtension'] },
  form: { title: 'New Form', types: ['AxForm'] },
  dialog: { title: 'New Dialog', types: ['AxForm'] },
  listPage: { title: 'New List Page', types: ['AxForm'] },
  details: { title: 'New Details Form', types: ['AxForm'] },
  menu: {
    title: 'New Menu Item',
    types: ['AxMenuItemDisplay', 'AxMenuItemAction', 'AxMenuItemOutput', 'AxMenu'],
  },
  query: { title: 'New Query', types: ['AxQuery'] },
  view: { title: 'New View', types: ['AxView'] },
  security: { title: 'New Security Privilege', types: ['AxSecurityPrivilege', 'AxSecurityDuty'] },
  report: { title: 'New SSRS Report', types: ['AxReport'] },
} satisfies Record<string, Wizard>

export type WizardId = keyof typeof wizards

/** Every wizard, in the order of the menus, which are made from this list. */
export const WIZARDS: Readonly<Record<WizardId, Wizard>> = wizards

export function isWizardId(id: string): id is WizardId {
  return Object.hasOwn(WIZARDS, id)
}

export const WIZARD_IDS: readonly WizardId[] = Object.keys(WIZARDS).filter(isWizardId)

/** Returns the menu rows that open the wizards, or only those for one element type. */
export function listWizardRows(type?: string): { wizardId: WizardId; label: string }[] {
  return WIZARD_IDS.filter((id) => type === undefined || WIZARDS[id].types.includes(type)).map((wizardId) => {
    const { title, menuTitle = title } = WIZARDS[wizardId]
    return { wizardId, label: `${menuTitle} (Wizard)…` }
  })
}
