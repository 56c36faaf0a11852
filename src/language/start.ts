/*
 * Connects the parts of the language support to the workbench, mostly by handing them callbacks.
 * Documents are attached to the server client as they open and are replayed when the language
 * server restarts. The editing helpers take hold of each editor, while key rules and lenses are
 * registered for Monaco as a whole. A click on a lens comes back here, either to search for
 * references in the focused editor or to run a test whose outcome is shown as a toast.
 */
import { messageOf } from '@tarn-forge/common/ipc-result'
import { bridge } from '../bridge'
import { showToast } from '../toast/toast'
import { isOutsideMetadata } from '../workbench/open-folders'
import type { Workbench } from '../workbench/workbench'
import { describeTestEnd } from '../xpp-tests/describe-test-end'
import { alignClosingTags } from './closing-tags'
import { registerCodeLens, reserveLensRoom, updateOnlyChangedLenses } from './code-lenses'
import { formatCodeSections } from './code-sections'
import { provideFilePreviews } from './file-previews'
import { installGoToDefinitionAction, setGoToDefinitionOpener } from './go-to-definition'
import { registerXppLanguageFeatures } from './language-features'
import { addReferenceListKeys } from './reference-list-keys'
import { limitCommandsToSection } from './section-commands'
import { limitSuggestionKeys } from './suggestion-keys'

/** Connects the editors to the language server. */
export function startLanguage({ monaco, editorGroups, languageDocuments, opener }: Workbench): void {
  editorGroups.onDidOpenDocument(languageDocuments.attachDocument)
  editorGroups.onDidOpenDocument(reserveLensRoom)
  bridge.lsp.onRestarted(languageDocuments.replayOpenDocuments)
  registerXppLanguageFeatures(monaco, languageDocuments)

  editorGroups.forEachEditor(alignClosingTags)
  editorGroups.forEachEditor(formatCodeSections)
  limitSuggestionKeys(monaco)
  limitCommandsToSection()
  installGoToDefinitionAction(editorGroups)
  setGoToDefinitionOpener(monaco, opener.followLink)
  addReferenceListKeys(editorGroups.activeEditor)
  provideFilePreviews(monaco, {
    readFile: opener.readFile,
    // Tabs of all groups count, so a file behind another tab is open too.
    isOpen: (uri) => editorGroups.groups().some(({ tabs }) => tabs.uris().includes(uri)),
  })

  updateOnlyChangedLenses(monaco)
  registerCodeLens(monaco, languageDocuments, {
    showReferences(name, { line, character }) {
      const editor = editorGroups.focusedEditor()
      const position = { lineNumber: line + 1, column: character + 1 }
      // With separators the search matches whole words only, so that `run` isn't found inside
      // `runAll`.
      const separators = editor.getOption(monaco.editor.EditorOption.wordSeparators)
      // Edits made since the lens was computed may have moved the name.
      const found = editor.getModel()?.findNextMatch(name, position, false, true, separators, false)
      // If the name is gone from the document, the cursor goes to where the lens last saw it.
      editor.setPosition(found?.range.getStartPosition() ?? position)
      editor.focus()
      editor.trigger('codeLens', 'editor.action.referenceSearch.trigger', null)
    },
    runTest: (uri, request) => void runTest(uri, request).catch((error) => showRunFailure(messageOf(error))),
  })
}

/** Ends with a toast: the test has passed, or the reason why not. */
async function runTest(uri: string, request: { classes: string[]; method: string }) {
  // Taken before the first await, so the test starts in the context that was current at the click.
  const context = bridge.currentContext()
  if (await isOutsideMetadata(uri)) return showRunFailure('its file is outside the AOT root')
  const result = await context.tests.start(request)
  if (!result.ok) return showRunFailure(result.detail ?? result.reason)
  const { text, kind } = describeTestEnd(await bridge.tests.state(), request.method)
  showToast(text, kind)
}

const showRunFailure = (reason: string) => showToast(`could not run the test: ${reason}`, 'error')
