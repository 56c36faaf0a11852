import { fileBaseName, fileUriToPath } from './file-uri'

/**
 * Returns the end of the document's folder path that tells it from other documents of the same name, such as "AxTable".
 * It is empty without other documents.
 */
export function distinguishingFolder(uri: string, others: readonly string[]): string {
  if (others.length === 0) return ''
  const folder = uriLabelParts(uri).folder.split('/')
  const otherFolders = others.map((other) => uriLabelParts(other).folder.split('/'))
  const endOf = (parts: string[], depth: number) => parts.slice(-depth).join('/')
  let depth = 1
  while (depth < folder.length && otherFolders.some((other) => endOf(other, depth) === endOf(folder, depth)))
    depth++
  return endOf(folder, depth)
}

/** Splits a URI into the file name and folder that lists display. */
export function uriLabelParts(uri: string): { label: string; folder: string } {
  // Drop a bare scheme such as "untitled:", but keep a drive letter and the "dynamics://" of a build location.
  const path = (fileUriToPath(uri) ?? uri.replace(/^\w{2,}:(?!\/\/)/, '')).replaceAll('\\', '/')
  const label = fileBaseName(path)
  return { label, folder: path.slice(0, Math.max(0, path.length - label.length - 1)) }
}
