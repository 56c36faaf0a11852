import type { ContextBridge } from '../../../host/bridge/channels'
import type { BasicsProblems, WizardBasics } from '../../../host/wizard/channels'
import { errorIf, warningIf } from './validation'
import type { ValidationIssue } from './wizard-definition'

/**
 * Reports folders that no model has, and a name that is taken. `issuesOf` returns nothing while it `isPending`, until the
 * host has answered; `onAnswer` is then called.
 */
export function createBasicsCheck({ wizard }: ContextBridge, onAnswer: () => void) {
  let checked = ''
  let isPending = false
  let issues: ValidationIssue[] = []

  return {
    isPending: () => isPending,
    issuesOf({ model, module, name, type }: WizardBasics): ValidationIssue[] {
      const basics = { model, module, name, type }
      const key = JSON.stringify(basics)
      if (key !== checked) {
        checked = key
        isPending = true
        issues = []
        void check(basics, key)
      }
      return issues
    },
  }

  async function check(basics: WizardBasics, key: string) {
    // The preview checks everything again, and says so if another environment is open by now.
    const { nameWarning = '', ...problems }: BasicsProblems = await wizard
      .checkBasics(basics)
      .catch(() => ({}))
    if (key !== checked) return
    issues = [
      ...Object.entries(problems).flatMap(([fieldId, message]) => errorIf(true, fieldId, message)),
      ...warningIf(nameWarning !== '', 'name', nameWarning),
    ]
    isPending = false
    onAnswer()
  }
}
