/*
 * Turns the state of a wizard step into what the user sees: its entry in the rail, the summary of
 * its issues and the marks on its fields. The functions keep no state, so the caller passes the
 * full state again after every change. Text and marks come from the same issues, which keeps them
 * in agreement.
 */
import { classNames } from '../dom/class-names'
import { h } from '../dom/h'
import { setInvalid } from '../widgets/fields'
import type { ValidationIssue } from './kit/wizard-definition'
import { controlFieldId, findControl } from './kit/wizard-fields'

export function railItem(
  title: string,
  index: number,
  state: { isCurrent: boolean; isDone: boolean },
): HTMLElement {
  const { isCurrent, isDone } = state
  return h(
    'li',
    {
      className: classNames('wizard-rail-item', isCurrent && 'current', isDone && 'done'),
      ariaCurrent: isCurrent ? 'step' : null,
    },
    h('span', { className: 'wizard-rail-number' }, String(index + 1)),
    h('span', { className: 'wizard-rail-check text-ok' }, isDone ? '✓' : ''),
    h('span', { className: 'wizard-rail-title row-text' }, title),
  )
}

/** Returns a line that counts the issues, followed by their messages; nothing if there are none. */
export function issueLines(issues: readonly ValidationIssue[]): HTMLElement[] {
  if (issues.length === 0) return []
  // Two errors and one warning become "2 errors · 1 warning"; a severity without issues adds
  // nothing to the line.
  const counts = ['error', 'warning'].flatMap((word) => {
    const count = issues.filter(({ severity }) => severity === word).length
    return count === 0 ? [] : `${count} ${word}${count === 1 ? '' : 's'}`
  })
  return [
    h('div', { className: 'wizard-step-aggregate-line' }, counts.join(' · ')),
    ...issues.map(({ severity, message }) =>
      h('div', { className: `wizard-step-aggregate-item ${severity} text-${severity}` }, message),
    ),
  ]
}

export function markInvalidFields(container: HTMLElement, issues: readonly ValidationIssue[]): void {
  // The old marks go first, because `issues` doesn't name the fields that have become valid.
  for (const control of container.querySelectorAll<HTMLElement>('[aria-invalid]')) setInvalid(control, false)
  for (const { fieldId, severity } of issues) {
    // A warning, or an issue that belongs to no field, appears only in the list.
    if (severity !== 'error' || !fieldId) continue
    const control = findControl(container, controlFieldId(fieldId))
    if (control) setInvalid(control, true)
  }
}
