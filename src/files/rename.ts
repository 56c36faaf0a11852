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
      if (!path || !`${comparable(path)}/`.startsWith(`${comparable(oldPath)}/`)) return undefined
      const newUri = pathToFileUri(to + path.slice(oldPath.length))
      // If only the letter case of a name changes, the new path on Windows equals the old one, too.
      return newUri === uri ? undefined : newUri
    },
    element,
  }
}

/** A folder on Windows can be open in one letter case and be renamed in another. */
const comparable = (path: string) => (/^(?:[a-z]:|\/\/)/i.test(path) ? path.toLowerCase() : path)
