import { pathToFileUri } from '../../../src/editor/file-uri'
import { hook } from './page-access'

export async function uriUnderRoot(relPath: string): Promise<string> {
  return pathToFileUri(`${await window.tarnForge.aot.root()}/${relPath}`)
}

export function findModel(uri: string) {
  const { editor, Uri } = hook().editorApi
  return editor.getModel(Uri.parse(uri))
}

/** The text and the language apply only if the model has to be created. */
export function findOrCreateModel(uri: string, text: string, language: string) {
  const { editor, Uri } = hook().editorApi
  return findModel(uri) ?? editor.createModel(text, language, Uri.parse(uri))
}

/** Returns the URI of the document in the first group's editor. */
export const shownUri = () => hook().editor.getModel()?.uri.toString() ?? null
