/**
 * Returns whether the text of an element file ends with its root element. If it doesn't, another program may still be
 * writing it. Only the start and the end of the text are read, because this runs whenever a document is compared with
 * its file. A text without XML is never whole.
 */
export function isWholeElement(text: string): boolean {
  const trimmed = text.trimEnd()
  const root = /<([A-Z_][^\s/>]*)/i.exec(trimmed)
  if (!root) return false
  const isEmptyRoot = trimmed.endsWith('/>') && trimmed.lastIndexOf('<') === root.index
  // Git writes a conflict marker behind the end tag if both sides have changed that line or added the file.
  const hasMarker = trimmed.startsWith('>>>>>>>', trimmed.lastIndexOf('\n') + 1)
  return trimmed.endsWith(`</${root[1]}>`) || isEmptyRoot || hasMarker
}
