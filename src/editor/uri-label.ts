import { fileBaseName, fileUriToPath } from './file-uri'

/** How lists show a document: its file's name, and the folder before it in dim letters. */
export function uriLabelParts(uri: string): { label: string; folder: string } {
  const path = (fileUriToPath(uri) ?? uri.replace(/^\w+:/, '')).replaceAll('\\', '/')
  const label = fileBaseName(path)
  return { label, folder: path.slice(0, Math.max(0, path.length - label.length - 1)) }
}
