import type * as Monaco from 'monaco-editor/editor.js'
import type { TextModel } from '../editor/editor-types'
import { uriLabelParts } from '../editor/uri-label'
import { showToast } from '../toast/toast'
import { isOutsideMetadata } from '../workbench/open-folders'

// The language server looks names up in the open metadata folder. For an element of another one, it would find other
// elements of the same names, for example those of another customer.

const ELEMENT_FILE = /\/Ax\w+\/([^/]+\.xml|LabelResources\/.+\.txt)$/i
type WithUri = { uri: Monaco.Uri | string }
/** Stands in place of the file that a name leads to. */
const UNOPENED_SCHEME = 'unopened-environment'

/** Returns whether the document is an element of another metadata folder than the open one. */
export async function isFromUnopenedEnvironment({ uri }: WithUri): Promise<boolean> {
  return ELEMENT_FILE.test(uri.toString()) && (await isOutsideMetadata(uri.toString()))
}

/** Leaves out the elements of other metadata folders than the open one. */
export async function withoutUnopened<File extends WithUri>(files: File[]): Promise<File[]> {
  const areUnopened = await Promise.all(files.map(isFromUnopenedEnvironment))
  return files.filter((_, index) => !areUnopened[index])
}

/** Returns a link to a definition that can't be looked up. Following it says why, but hovering over it doesn't. */
export function unopenedLink({ uri }: TextModel): Monaco.languages.LocationLink {
  const range = { startLineNumber: 1, startColumn: 1, endLineNumber: 1, endColumn: 1 }
  return { uri: uri.with({ scheme: UNOPENED_SCHEME }), range }
}

export const isUnopenedLink = ({ scheme }: Monaco.Uri): boolean => scheme === UNOPENED_SCHEME

export function showUnopenedEnvironment({ path }: Monaco.Uri): void {
  const { label } = uriLabelParts(path)
  showToast(`the environment of ${label} isn't open, so its names can't be looked up in other files`, 'error')
}
