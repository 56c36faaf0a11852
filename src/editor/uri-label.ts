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

/**
 * Returns the folders that show where a file is, given the parts of its folder's path: those in which the path differs
 * from an open folder's, and the `innermost` ones, with "…" for the others in between. Undefined for a file in an open
 * folder. Files of two customers can have the same path below their metadata folders.
 */
export function locationOutside(
  folder: readonly string[],
  openFolders: readonly string[],
  innermost: number,
): string[] | undefined {
  const departures = openFolders.map((open) =>
    pathParts(open).findIndex((part, index) => part.toLowerCase() !== folder[index]?.toLowerCase()),
  )
  if (departures.length === 0 || departures.includes(-1)) return undefined
  const isShown = (index: number) => index >= folder.length - innermost || departures.includes(index)
  const start = folder.findIndex((_part, index) => isShown(index))
  return folder.slice(start).flatMap((part, offset) => {
    const index = start + offset
    if (isShown(index)) return [part]
    return isShown(index - 1) ? ['…'] : []
  })
}

/** Accepts both separators. */
export function pathParts(path: string): string[] {
  return path.split(/[\\/]/).filter(Boolean)
}

/** Splits a URI into the file name and folder that lists display. */
export function uriLabelParts(uri: string): { label: string; folder: string } {
  // Drop a bare scheme such as "untitled:", but keep a drive letter and the "dynamics://" of a build location.
  const path = (fileUriToPath(uri) ?? uri.replace(/^\w{2,}:(?!\/\/)/, '')).replaceAll('\\', '/')
  const label = fileBaseName(path)
  return { label, folder: path.slice(0, Math.max(0, path.length - label.length - 1)) }
}
