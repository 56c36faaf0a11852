import type { ElementRename, Renamed } from '../../host/explorer/channels'
import { fileUriToPath, pathToFileUri } from '../editor/file-uri'

/** A renamed file or folder. */
export interface Rename {
  /** Returns the new URI of a document that the rename has moved, or undefined for any other. */
  newUriOf(uri: string): string | undefined
  /** Set if an element was renamed with its file. */
  element?: ElementRename
}

export function toRename({ from, to, element }: Renamed): Rename {
  const oldPath = fileUriToPath(pathToFileUri(from))!
  return {
    newUriOf(uri) {
      const path = fileUriToPath(uri)
      const isMoved = path === oldPath || path?.startsWith(`${oldPath}/`)
      return isMoved ? pathToFileUri(to + path!.slice(oldPath.length)) : undefined
    },
    element,
  }
}
