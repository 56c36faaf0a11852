import type { TextField } from './text-field'

/**
 * Whether a "blur" event means that the user has left the control. It is also sent when another window becomes active,
 * and then the control keeps the focus for when the user returns.
 */
export const isLeaving = (control: Element): boolean => document.activeElement !== control

/**
 * Calls `end` when the user has finished an edit. A "change" event is also sent when another window becomes active; then
 * the edit goes on until the field is left.
 */
export function onEditEnd(field: TextField, end: () => void): void {
  let isInterrupted = false
  field.addEventListener('change', () => {
    isInterrupted = !isLeaving(field) && !document.hasFocus()
    if (!isInterrupted) end()
  })
  field.addEventListener('blur', () => {
    if (!isInterrupted || !isLeaving(field)) return
    isInterrupted = false
    end()
  })
}
