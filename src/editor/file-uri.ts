// Imports only the URI class, not the whole editor.
import { URI } from 'monaco-editor/base/common/uri.js'

/** Returns null for a URI that is not a file URI. */
export { canonicalUriToFsPath as fileUriToPath } from '@tarn-forge/common/canonical-file-uri'

/** Uses backslashes for Windows drive and UNC paths. */
export function withNativeSeparators(path: string): string {
  return /^([a-z]:|[\\/]{2})/i.test(path) ? path.replaceAll('/', '\\') : path
}

// File URIs are compared as strings, so always create and normalize them with these functions.

/** Returns Monaco's canonical form of a URI. Invalid URIs are returned unchanged. */
export function normalizeUri(text: string): string {
  try {
    return URI.parse(text).toString()
  } catch {
    return text
  }
}

/** Accepts both "/" and "\" as separators. The server of a UNC path becomes the URI's authority. */
export function pathToFileUri(path: string): string {
  const slashed = path.replaceAll('\\', '/')
  // URI parsing would treat these characters as a fragment, a query or an escape.
  const escaped = slashed.replace(/[%#?]/g, encodeURIComponent)
  const isNetworkPath = /^\/\/[^/]/.test(escaped)
  return normalizeUri(isNetworkPath ? `file:${escaped}` : `file:///${escaped.replace(/^\/+/, '')}`)
}

export function isSameUri(a: string, b: string): boolean {
  return a === b || normalizeUri(a) === normalizeUri(b)
}

export function languageIdForFile(path: string): string {
  const extension = /\.([^./\\]*)$/.exec(path)?.[1]?.toLowerCase()
  switch (extension) {
    case 'xpp':
    case 'xpo':
      return 'xpp'
    case 'xml':
    case 'json':
      return extension
    case 'md':
    case 'markdown':
      return 'markdown'
    default:
      return 'plaintext'
  }
}

export function fileBaseName(path: string): string {
  return path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1)
}
