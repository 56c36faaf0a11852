import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { registerBuiltinCommands } from '../commands/built-in-commands'
import { createCommandRegistry } from '../commands/command-registry'
import { createKeyChords } from '../commands/key-chords'
import { followRuns } from '../commands/runs'
import { installZenModeKeys } from '../commands/zen-mode'
import { listen } from '../dom/listen'
import { dispatch } from '../dom/page-events'
import * as monaco from '../editor/code-editor'
import { applyEditorAppearance } from '../editor/editor-appearance'
import { createEditorGroups } from '../editor/editor-groups'
import type { CodeEditor } from '../editor/editor-types'
import { createAotExplorer } from '../explorer/aot-explorer'
import { initFileCommands } from '../files/file-commands'
import { createFileOpener } from '../files/file-opener'
import { sampleDocument } from '../files/sample-document'
import { registerDocumentLanguages } from '../language/document-languages'
import { provideFilePreviews } from '../language/file-previews'
import { installGoToDefinitionAction, setGoToDefinitionOpener } from '../language/go-to-definition'
import { createLanguageDocuments } from '../language/language-documents'
import { registerXppLanguageFeatures } from '../language/language-features'
import { addReferenceListKeys } from '../language/reference-list-keys'
import { registerXppLanguage } from '../language/xpp-language'
import { createSideBar } from '../layout/side-bar'
import { createWorkbenchLayout } from '../layout/workbench-layout'
import { createBreadcrumbs } from '../outline/breadcrumbs'
import { createOutlineView } from '../outline/outline-view'
import { createProblemsView } from '../problems/problems-view'
import { installQuickOpen } from '../quick-open/quick-open'
import { createRecentFiles } from '../quick-open/recent-files'
import { createSearchView } from '../search/search-view'
import { startSourceControlBadge } from '../status-bar/source-control-badge'
import { createStatusBar } from '../status-bar/status-bar'
import { initTabSwitcher } from '../tab-switcher/tab-switcher'
import { startTheme } from '../theme/theme'
import { initTitleBar } from '../title-bar/title-bar'
import { createMenuCommandDispatcher } from './menu-commands'
import { publishSelfTestHook } from './self-test-hook'
import { initUxShell } from './shell-services'

// The page's start-up from top to bottom: every line may rely on those before it, and none waits for the host.

monaco.installEditorWorker()
registerXppLanguage(monaco)
registerDocumentLanguages(monaco)
// Before the first editor: it takes its theme from the page.
startTheme(bridge.settings, monaco.editor.setTheme)

const layout = createWorkbenchLayout()
const titleBar = initTitleBar(document.getElementById('titlebar')!)
const sideBar = createSideBar(layout)
const statusBar = createStatusBar()
const keyChords = createKeyChords()

// The code editors, and what the language server tells them.
const editorGroups = createEditorGroups(layout.center, monaco)
const languageDocuments = createLanguageDocuments(monaco)
editorGroups.onDidOpenDocument(languageDocuments.attachDocument)
bridge.lsp.onRestarted(languageDocuments.replayOpenDocuments)
registerXppLanguageFeatures(monaco, languageDocuments)
wireEditorFeatures(editorGroups.activeEditor())
editorGroups.onDidCreateGroup(({ editor }) => wireEditorFeatures(editor))
addReferenceListKeys(editorGroups.activeEditor)

// The documents: where they come from, and how they get back to their files.
const recentFiles = createRecentFiles()
const opener = createFileOpener(editorGroups, bridge, recentFiles.recordRecentFile)
setGoToDefinitionOpener(monaco, opener.followLink)
provideFilePreviews(monaco, {
  readFile: opener.readFile,
  isOpen: (uri) => editorGroups.groups().some(({ tabs }) => tabs.uris().includes(uri)),
})
initFileCommands({ monaco, editorGroups, openInTab: opener.openInTab, keyChords })
bridge.aot
  .rootInfo()
  .then(({ isDefault }) => isDefault && opener.openInTab(...sampleDocument))
  .catch(reportUnexpected)

// The views around them.
sideBar.add('explorer', createAotExplorer(opener))
sideBar.add('search', createSearchView(opener))
startSourceControlBadge((count) => sideBar.setBadge('source-control', count))
const problems = createProblemsView({
  isOpen: (uri) => monaco.editor.getModel(monaco.Uri.parse(uri)) !== null,
  openLocation: opener.openLocation,
  openBuildLocation: (file, line, column = 1) =>
    line ? opener.openLocation(file, line, column) : opener.openUri(file),
  onCounts({ errors, warnings, others }) {
    statusBar.setProblemCounts(errors, warnings)
    layout.setPanelTabCount('problems', errors + warnings + others)
  },
})
monaco.editor.onWillDisposeModel(({ uri }) => problems.closeDocument(uri.toString()))
layout.registerPanelTab('problems', 'PROBLEMS', problems.element)
initUxShell({
  monaco,
  activeEditor: editorGroups.activeEditor,
  layout,
  keyChords,
  languageDocuments,
  reveal: (uri, line) => opener.openLocation(uri, line, 1),
})
const outline = createOutlineView(languageDocuments)
layout.registerRightView('outline', 'OUTLINE', outline.element)
const breadcrumbs = createBreadcrumbs(languageDocuments)
layout.editorTabsHost.after(breadcrumbs.element)
followEditor(editorGroups.activeEditor())
editorGroups.onDidChangeActiveEditor(followEditor)

// Commands, menu rows and keys.
const runs = followRuns(titleBar)
const commandRegistry = createCommandRegistry()
registerBuiltinCommands(commandRegistry, { layout, editorGroups, sideBar, runs })
installQuickOpen({ commandRegistry, recentFiles, ...opener })
initTabSwitcher(editorGroups)
installZenModeKeys(keyChords)
bridge.onMenuCommand(
  createMenuCommandDispatcher(editorGroups, () => sideBar.showView('search'), runs.restartBuild),
)
bridge.build.onMenuBuild(() => dispatch('xpp:build-model'))
bridge.layout.onSplitEditor(editorGroups.splitRight)
listen(document, 'focusout', goOnInEditor)

publishSelfTestHook({
  editorApi: monaco,
  editor: editorGroups.activeEditor(),
  tabs: editorGroups.activeGroup().tabs,
  editorGroups,
  breadcrumbsEl: breadcrumbs.element,
  openInTab: opener.openInTab,
  attachDocument: (_, model) => languageDocuments.attachDocument(model),
})

/** What every code editor of the groups gets. */
function wireEditorFeatures(editor: CodeEditor) {
  applyEditorAppearance(monaco, editor)
  installGoToDefinitionAction(editor)
}

/** The views that tell about the active editor. */
function followEditor(editor: CodeEditor) {
  breadcrumbs.retarget(editor)
  outline.retarget(editor)
  statusBar.trackCursorPosition(editor)
}

/** Whoever hides the view that has the focus would be nowhere. */
function goOnInEditor({ target }: FocusEvent) {
  const isHidden = target instanceof Element && !target.checkVisibility()
  if (isHidden && document.activeElement === document.body) editorGroups.activeEditor().focus()
}
