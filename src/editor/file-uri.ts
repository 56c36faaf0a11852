// The class itself, without the code editor around it.
import { URI } from 'monaco-editor/base/common/uri.js'

/** Null for a URI that names no file. */
export { canonicalUriToFsPath as fileUriToPath } from '@tarn-forge/common/canonical-file-uri'

// File URIs are compared as texts, so whoever makes or stores one takes it through these functions.

/** The code editor's own spelling of a URI; a text that is none comes back unchanged. */
export function normalizeUri(text: string): string {
  try {
    return URI.parse(text).toString()
  } catch {
    return text
  }
}

/** Takes "/" and "\" alike; a network path keeps its server as the URI's authority. */
export function pathToFileUri(path: string): string {
  const slashed = path.replaceAll('\\', '/')
  // These would end the path or be decoded when the URI is parsed.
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
