/**
 * Returns the normalized form of a file URI, which the host uses to store and compare files: the editor and the
 * file system spell the same file differently. Other strings are returned unchanged; a non-string gives "".
 */
export function canonicalFileUriKey(uri: unknown): string {
  if (typeof uri !== 'string') return ''
  const [, authority, path] = /^file:\/\/([^/]*)(\/.*)$/is.exec(uri) ?? []
  return authority === undefined || path === undefined ? uri : keyOf(authority, decoded(path))
}

/** Returns the file path with "/" as separator, or null if the URI is not a file URI. */
export function canonicalUriToFsPath(uri: string): string | null {
  const key = canonicalFileUriKey(uri)
  if (!key.startsWith('file://')) return null
  const path = decoded(key.slice('file://'.length))
  if (!path.startsWith('/')) return `//${path}`
  return path.replace(/^\/(?=[a-z]:)/i, '')
}

/** Accepts both "/" and "\"; a network path keeps its server as the URI's authority. */
export function fsPathToCanonicalUri(fsPath: string): string {
  const path = fsPath.replaceAll('\\', '/')
  const [, server, share] = /^\/\/([^/]+)(\/.*)$/s.exec(path) ?? []
  return server && share ? keyOf(server, share) : keyOf('', `/${path.replace(/^\/+/, '')}`)
}

function keyOf(authority: string, path: string): string {
  const [drive, letter] = /^\/([a-z]):(?=\/|$)/i.exec(path) ?? []
  const start = `file://${authority.toLowerCase()}`
  return drive && letter
    ? `${start}/${letter.toLowerCase()}%3A${encoded(path.slice(drive.length))}`
    : start + encoded(path)
}

function encoded(path: string): string {
  // Half a surrogate pair has no UTF-8 bytes; encoders write the replacement character for it.
  return path
    .replace(/\p{Surrogate}/gu, '\uFFFD')
    .replace(/[^A-Za-z0-9\-._~!$&'()*+,;=:@/]+/g, (unsafe) => encodeURIComponent(unsafe))
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text // a "%" that starts no escape sequence is literal
  }
}
