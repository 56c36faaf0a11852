import type { WizardDefinition } from './kit/wizard-definition'
import { classWizard } from './wizards/class-wizard'
import { detailsFormWizard } from './wizards/details-form-wizard'
import { dialogWizard } from './wizards/dialog-wizard'
import { edtWizard } from './wizards/edt-wizard'
import { enumWizard } from './wizards/enum-wizard'
import { formWizard } from './wizards/form-wizard'
import { listPageWizard } from './wizards/list-page-wizard'
import { menuItemWizard } from './wizards/menu-item-wizard'
import { queryWizard } from './wizards/query-wizard'
import { reportWizard } from './wizards/report-wizard'
import { securityPrivilegeWizard } from './wizards/security-wizard'
import { tableWizard } from './wizards/table-wizard'
import { viewWizard } from './wizards/view-wizard'

const BUILT_IN_WIZARDS: WizardDefinition[] = [
  classWizard,
  detailsFormWizard,
  dialogWizard,
  edtWizard,
  enumWizard,
  formWizard,
  listPageWizard,
  menuItemWizard,
  queryWizard,
  reportWizard,
  securityPrivilegeWizard,
  tableWizard,
  viewWizard,
]

export function getWizard(id: string): WizardDefinition | undefined {
  return BUILT_IN_WIZARDS.find((wizard) => wizard.id === id)
}
