/** Whether a file that git couldn't merge still has the marks around what both sides have written. */
export function hasConflictMarkers(text: string): boolean {
  return /^<{7}( |\r?$)/m.test(text) && /^>{7}( |\r?$)/m.test(text)
}
