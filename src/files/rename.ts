import type { ElementRename, FolderChange } from '../../host/explorer/channels'
import { pathToFileUri } from '../editor/file-uri'

/** A renamed file or folder. */
export interface Rename {
  /** Returns the new URI of a document that the rename has moved, or undefined for any other. */
  newUriOf(uri: string): string | undefined
  /** Set if an element was renamed with its file. */
  element?: ElementRename
}

export function toRename({ from, to, element }: NonNullable<FolderChange['renamed']>): Rename {
  const [oldUri, newUri] = [pathToFileUri(from), pathToFileUri(to)]
  return {
    newUriOf: (uri) =>
      uri === oldUri || uri.startsWith(`${oldUri}/`) ? newUri + uri.slice(oldUri.length) : undefined,
    element,
  }
}
