import type { WizardId } from '@tarn-forge/common/wizards'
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

/** The definition of each wizard. */
export const BUILT_IN_WIZARDS: Readonly<Record<WizardId, WizardDefinition>> = {
  table: tableWizard,
  enum: enumWizard,
  edt: edtWizard,
  class: classWizard,
  form: formWizard,
  dialog: dialogWizard,
  listPage: listPageWizard,
  details: detailsFormWizard,
  menu: menuItemWizard,
  query: queryWizard,
  view: viewWizard,
  security: securityPrivilegeWizard,
  report: reportWizard,
}
