import { join } from 'node:path'
import { canonicalUriToFsPath, fsPathToCanonicalUri } from '@tarn-forge/common/canonical-file-uri'
import { relativeInside } from '../disk/inside'
import type { Renamed } from './channels'

/** Returns the new path of what a rename has moved, or null for any other path. */
export function pathAfterRename({ from, to }: Renamed, path: string): string | null {
  const rest = relativeInside(from, path)
  return rest === null ? null : join(to, rest)
}

/** Like `pathAfterRename`, for file URIs. */
export function uriAfterRename(renamed: Renamed, uri: string): string | null {
  const path = canonicalUriToFsPath(uri)
  const newPath = path && pathAfterRename(renamed, path)
  return newPath ? fsPathToCanonicalUri(newPath) : null
}
