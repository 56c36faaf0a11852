import { ICodeLensCache } from 'monaco-editor/editor/contrib/codelens/browser/codeLensCache.js'
import {
  CodeLensWidget,
  type ViewZoneLayout,
} from 'monaco-editor/editor/contrib/codelens/browser/codelensWidget.js'
import { StandaloneServices } from 'monaco-editor/editor/standalone/browser/standaloneServices.js'
import type * as Monaco from 'monaco-editor/editor.js'
import type { CodeLens, Command, Position } from 'vscode-languageserver'
import { bridge } from '../bridge'
import type { TextModel } from '../editor/editor-types'
import type { LanguageDocuments } from './language-documents'
import { XPP_LANGUAGES } from './language-features'
import { methodLines } from './method-lines'
import { toEditorRange } from './protocol-types'
import { isFromUnopenedEnvironment } from './unopened-environment'

interface CodeLensHost {
  /** Shows the references to `name`. `position` is where the name was when the lens was created. */
  showReferences(name: string, position: Position): void
  /** `uri` names the file with the test. */
  runTest(uri: string, request: { classes: string[]; method: string }): void
}

interface EditorLens extends Monaco.languages.CodeLens {
  /** The server's original lens, which the resolve request needs. An empty lens has none. */
  fromServer?: CodeLens
}

/** More of them would delay the first display of a large class noticeably. */
const MAX_EMPTY_LENSES = 50

/**
 * Leaves room for the lenses of a document that is about to be shown, so that the code doesn't move when the server
 * has returned them.
 */
export function reserveLensRoom(model: TextModel): void {
  const cache = StandaloneServices.get(ICodeLensCache)
  // The lenses of a document that was open before also have their titles.
  if (!cache.get(model)) cache.put(model, { lenses: emptyLenses(model).map((symbol) => ({ symbol })) })
}

const emptyLenses = (model: TextModel): EditorLens[] =>
  methodLines(model.getValue(), MAX_EMPTY_LENSES).map((line) => ({
    range: { startLineNumber: line, startColumn: 1, endLineNumber: line, endColumn: 2 },
  }))

/**
 * Makes an edit check and lay out only the lenses that it can have changed or moved. Monaco does so for all of them,
 * which takes longer than the rest of the edit in a class with hundreds of methods.
 */
export function updateOnlyChangedLenses({ editor }: typeof Monaco): void {
  /** The last edit of each document, if it was within lines. */
  const lastEdits = new WeakMap<Monaco.editor.ITextModel, { versionId: number; lines: Set<number> }>()
  editor.onDidCreateModel((model) => {
    model.onDidChangeContent(({ changes, versionId }) => {
      const isWithinLines = changes.every(
        ({ range, text }) => range.startLineNumber === range.endLineNumber && !/[\r\n]/.test(text),
      )
      const lines = new Set(changes.map(({ range }) => range.startLineNumber))
      if (isWithinLines) lastEdits.set(model, { versionId, lines })
      else lastEdits.delete(model)
    })
  })

  const lineOf = ({ _viewZone }: CodeLensWidget) => _viewZone.afterLineNumber + 1
  function isUnchanged(lens: CodeLensWidget) {
    const model = lens._editor.getModel()
    const edit = model && lastEdits.get(model)
    return edit?.versionId === model?.getVersionId() && edit?.lines.has(lineOf(lens)) === false
  }

  const { isValid, getLineNumber, update } = CodeLensWidget.prototype
  Object.assign(CodeLensWidget.prototype, {
    isValid(this: CodeLensWidget) {
      return isUnchanged(this) || isValid.call(this)
    },
    getLineNumber(this: CodeLensWidget) {
      return isUnchanged(this) ? lineOf(this) : getLineNumber.call(this)
    },
    update(this: CodeLensWidget, viewZones: ViewZoneLayout) {
      const isMoved = lineOf(this) !== this.getLineNumber()
      if (!isUnchanged(this)) update.call(this, isMoved ? viewZones : { layoutZone() {} })
    },
  })
}

/** Shows a reference count above each method and a run link above each test. */
export function registerCodeLens(
  { editor, languages, Emitter }: typeof Monaco,
  documents: Pick<LanguageDocuments, 'request' | 'onDidReplay'>,
  host: CodeLensHost,
): void {
  editor.registerCommand('xpp.referencesFor', (_, _uri: string, position: Position, name: string) =>
    host.showReferences(name, position),
  )
  editor.registerCommand(
    'xpp.runTest',
    (_, uri: string, _position: Position, className: string | null, method: string) =>
      host.runTest(uri, { classes: className ? [className] : [], method }),
  )

  const changed = new Emitter<Monaco.languages.CodeLensProvider>()
  const provider: Monaco.languages.CodeLensProvider = {
    onDidChange: changed.event,
    async provideCodeLenses(model) {
      const [reply, isUncounted] = await Promise.all([
        documents.request('textDocument/codeLens', model).catch(() => null),
        isFromUnopenedEnvironment(model),
      ])
      const lenses = isUncounted ? reply?.filter(({ data }) => data.kind !== 'references') : reply
      // Keep the room while the server is down.
      return { lenses: lenses?.map(toEditorLens) ?? emptyLenses(model) }
    },
    async resolveCodeLens(_model, lens: EditorLens) {
      if (!lens.fromServer) return lens
      const reply = (await bridge.lsp
        .request('codeLens/resolve', lens.fromServer)
        .catch(() => null)) as CodeLens | null
      // There is no title while the index isn't ready. Monaco retries when the lens next scrolls into view.
      if (!reply?.command?.title) return lens
      const command = toEditorCommand(reply.command)
      return { ...lens, command: { ...command, arguments: [...command.arguments, reply.data.name] } }
    },
  }
  languages.registerCodeLensProvider(XPP_LANGUAGES, provider)
  // Refresh the reference counts when the index changes.
  bridge.aot.onIndexed(() => changed.fire(provider))
  bridge.context.onChanged(() => changed.fire(provider))
  documents.onDidReplay(() => changed.fire(provider))
}

/** Monaco resolves lenses that have no command when they scroll into view. */
function toEditorLens(lens: CodeLens): EditorLens {
  const { range, command } = lens
  return { range: toEditorRange(range), command: command && toEditorCommand(command), fromServer: lens }
}

const toEditorCommand = ({ command, title, arguments: values = [] }: Command) => ({
  id: command,
  title,
  arguments: values,
})
