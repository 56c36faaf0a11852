import type { WizardDefinition } from './kit/wizard-definition'
import { detailsFormWizard } from './wizards/details-form-wizard'
import { dialogWizard } from './wizards/dialog-wizard'
import { enumWizard } from './wizards/enum-wizard'
import { formWizard } from './wizards/form-wizard'
import { listPageWizard } from './wizards/list-page-wizard'

const BUILT_IN_WIZARDS: WizardDefinition[] = [
  enumWizard,
  formWizard,
  dialogWizard,
  listPageWizard,
  detailsFormWizard,
]

export function getWizard(id: string): WizardDefinition | undefined {
  return BUILT_IN_WIZARDS.find((wizard) => wizard.id === id)
}
