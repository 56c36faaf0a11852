import { fileBaseName, fileUriToPath } from './file-uri'

/** Splits a URI into the file name and folder that lists display. */
export function uriLabelParts(uri: string): { label: string; folder: string } {
  // Drop a bare scheme such as "untitled:", but keep a drive letter and the "dynamics://" of a build location.
  const path = (fileUriToPath(uri) ?? uri.replace(/^\w{2,}:(?!\/\/)/, '')).replaceAll('\\', '/')
  const label = fileBaseName(path)
  return { label, folder: path.slice(0, Math.max(0, path.length - label.length - 1)) }
}
