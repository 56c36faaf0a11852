/**
 * Returns whether a file that git couldn't merge still has the markers around what both sides have written. They have
 * 7 characters, and more in files that were renamed.
 */
export function hasConflictMarkers(text: string): boolean {
  return /^<{7}(<+ \S| |\r?$)/m.test(text) && /^>{7}(>+ \S| |\r?$)/m.test(text)
}

/** Returns the lines that git could have written, from an incomplete set of markers, too. */
export function findMarkerLines(text: string): { line: string; offset: number }[] {
  const lines = text.matchAll(/^(?:([<|>])\1{6}(?:\1+ \S.*| .*)?|={7,})(?=\r?$)/gm)
  return Array.from(lines, ({ 0: line, index }) => ({ line, offset: index }))
}

export function unmergedMessage(relPath: string): string {
  return `${relPath} has merge conflicts — resolve them in the editor first`
}
