import type * as Monaco from 'monaco-editor/editor.js'
import type { CodeLens, Command, Position } from 'vscode-languageserver'
import { bridge } from '../bridge'
import type { LanguageDocuments } from './language-documents'
import { XPP_LANGUAGES } from './language-features'
import { toEditorRange } from './protocol-types'

interface CodeLensHost {
  /** Lists the places that refer to the name; it stood at the position of the active editor when the lens was made. */
  showReferences(name: string, position: Position): void
  runTest(request: { classes: string[]; method: string }): void
}

/** What the code editor hands back, so that the server can resolve its own lens. */
interface EditorLens extends Monaco.languages.CodeLens {
  fromServer?: CodeLens
}

/** Above each method the number of its references, above each test a way to run it. */
export function registerCodeLens(
  { editor, languages, Emitter }: typeof Monaco,
  documents: LanguageDocuments,
  host: CodeLensHost,
): void {
  editor.registerCommand('xpp.referencesFor', (_, _uri: string, position: Position, name: string) =>
    host.showReferences(name, position),
  )
  editor.registerCommand(
    'xpp.runTest',
    (_, _uri: string, _position: Position, className: string | null, method: string) =>
      host.runTest({ classes: className ? [className] : [], method }),
  )

  const changed = new Emitter<Monaco.languages.CodeLensProvider>()
  const provider: Monaco.languages.CodeLensProvider = {
    onDidChange: changed.event,
    async provideCodeLenses(model) {
      const answer = await documents.request('textDocument/codeLens', model).catch(() => null)
      return { lenses: (answer ?? []).map(toEditorLens) }
    },
    async resolveCodeLens(_model, lens: EditorLens) {
      const answer = (await bridge.lsp
        .request('codeLens/resolve', lens.fromServer!)
        .catch(() => null)) as CodeLens | null
      // No title: the index can't count yet. The code editor asks again when the lens is next in view.
      if (!answer?.command?.title) return lens
      const command = toEditorCommand(answer.command)
      return { ...lens, command: { ...command, arguments: [...command.arguments, answer.data.name] } }
    },
  }
  languages.registerCodeLensProvider(XPP_LANGUAGES, provider)
  // The numbers follow the index.
  bridge.aot.onIndexed(() => changed.fire(provider))
  documents.onDidReplay(() => changed.fire(provider))
}

/** A lens without a command is still to be resolved. */
function toEditorLens(lens: CodeLens): EditorLens {
  const { range, command } = lens
  return { range: toEditorRange(range), command: command && toEditorCommand(command), fromServer: lens }
}

const toEditorCommand = ({ command, title, arguments: values = [] }: Command) => ({
  id: command,
  title,
  arguments: values,
})
