import { fileBaseName, fileUriToPath } from './file-uri'

/** Splits a URI into the file name and folder that lists display. */
export function uriLabelParts(uri: string): { label: string; folder: string } {
  const path = (fileUriToPath(uri) ?? uri.replace(/^\w+:/, '')).replaceAll('\\', '/')
  const label = fileBaseName(path)
  return { label, folder: path.slice(0, Math.max(0, path.length - label.length - 1)) }
}
