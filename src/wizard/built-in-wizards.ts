import type { WizardDefinition } from './kit/wizard-definition'
import { enumWizard } from './wizards/enum-wizard'

const BUILT_IN_WIZARDS: WizardDefinition[] = [enumWizard]

export function getWizard(id: string): WizardDefinition | undefined {
  return BUILT_IN_WIZARDS.find((wizard) => wizard.id === id)
}
