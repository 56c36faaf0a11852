/**
 * Whether a "blur" event means that the user has left the control. It is also sent when another window becomes active,
 * and then the control keeps the focus for when the user returns.
 */
export const isLeaving = (control: Element): boolean => document.activeElement !== control
