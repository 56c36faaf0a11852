import type { TextModel } from '../../../src/editor/editor-types'
import { pathToFileUri } from '../../../src/editor/file-uri'
import { hook, settle } from './page-access'

export const GO_TO_DEFINITION = 'xpp.goToDefinition'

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

export const isTitleDirty = () => document.title.startsWith('●')

/** Returns the position two characters into the first occurrence of the text, or the start if there is none. */
export function positionIn(model: TextModel, text: string) {
  const offset = model.getValue().indexOf(text)
  return model.getPositionAt(offset < 0 ? 0 : offset + 2)
}

export function requestAt(
  method: string,
  model: TextModel,
  position: { lineNumber: number; column: number },
) {
  return window.tarnForge.lsp.request(method, {
    textDocument: { uri: model.uri.toString() },
    position: { line: position.lineNumber - 1, character: position.column - 1 },
  })
}

/** Returns false if the editor has no such action. */
export async function goToDefinition(pauseMs: number) {
  const action = hook().editor.getAction(GO_TO_DEFINITION)
  if (!action) return false
  const origin = shownUri()
  await action.run()
  await settle(pauseMs, () => shownUri() !== origin)
  return true
}
