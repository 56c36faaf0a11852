import { matchesChord } from '@tarn-forge/common/chord'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { createActivityBar } from '../activity-bar/activity-bar'
import { activityIcons } from '../activity-bar/activity-icons'
import { bridge } from '../bridge'
import { registerBuiltinCommands } from '../commands/built-in-commands'
import { createCommandRegistry } from '../commands/command-registry'
import { createKeyChords } from '../commands/key-chords'
import { pageKeys } from '../commands/shortcut-table'
import { installZenModeKeys } from '../commands/zen-mode'
import { listen } from '../dom/listen'
import { dispatch } from '../dom/page-events'
import * as monaco from '../editor/code-editor'
import { applyEditorAppearance } from '../editor/editor-appearance'
import { createEditorGroups } from '../editor/editor-groups'
import { createAotExplorer } from '../explorer/aot-explorer'
import { initFileCommands } from '../files/file-commands'
import { registerDocumentLanguages } from '../language/document-languages'
import { provideFilePreviews } from '../language/file-previews'
import { installGoToDefinitionAction, setGoToDefinitionOpener } from '../language/go-to-definition'
import { createLanguageDocuments } from '../language/language-documents'
import { registerXppLanguageFeatures } from '../language/language-features'
import { addReferenceListKeys } from '../language/reference-list-keys'
import { registerXppLanguage } from '../language/xpp-language'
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
import { createFileOpener } from './file-opener'
import { createMenuCommandDispatcher } from './menu-commands'
import { followRuns } from './run-menu'
import { sampleDocument } from './sample-document'
import { publishSelfTestHook } from './self-test-hook'
import { initUxShell } from './shell-services'
import { createSideBar } from './side-bar'

// The page's start-up from top to bottom: every line may rely on those before it, and none waits for the host.

monaco.installEditorWorker()
registerXppLanguage(monaco)
registerDocumentLanguages(monaco)

// Before the first editor: it takes its theme from the page.
startTheme(bridge.settings, monaco.editor.setTheme)
const layout = createWorkbenchLayout()
const editorGroups = createEditorGroups(layout.center, monaco)
const languageDocuments = createLanguageDocuments(monaco)
editorGroups.onDidOpenDocument(languageDocuments.attachDocument)
wireEditorFeatures(editorGroups.activeEditor())
editorGroups.onDidCreateGroup(({ editor }) => wireEditorFeatures(editor))

const titleBar = initTitleBar(document.getElementById('titlebar')!)
const breadcrumbs = createBreadcrumbs()
layout.editorTabsHost.after(breadcrumbs.element)
const recentFiles = createRecentFiles()
const opener = createFileOpener(editorGroups, bridge, recentFiles.recordRecentFile)
setGoToDefinitionOpener(monaco, opener.followLink)
provideFilePreviews(monaco, {
  readFile: opener.readFile,
  isOpen: (uri) => editorGroups.groups().some(({ tabs }) => tabs.uris().includes(uri)),
})
addReferenceListKeys(editorGroups.activeEditor)
const sideBar = createSideBar(layout)
const activityBar = createActivityBar(
  layout.activityBarHost,
  [
    { id: 'explorer', title: 'Explorer', icon: activityIcons.explorer },
    { id: 'search', title: 'Search', icon: activityIcons.search },
    { id: 'projects', title: 'Projects', icon: activityIcons.projects, enabled: false },
    { id: 'testing', title: 'Testing', icon: activityIcons.testing, enabled: false },
    { id: 'source-control', title: 'Source Control', icon: activityIcons.sourceControl, enabled: false },
    { id: 'chat', title: 'AI Chat', icon: activityIcons.chat, enabled: false },
    { id: 'settings', title: 'Settings', icon: activityIcons.settings, enabled: false },
  ],
  (id) => (id === 'chat' ? layout.togglePanelTab('chat') : sideBar.showSideBarView(id)),
)

const keyChords = createKeyChords()
const commandRegistry = createCommandRegistry()
registerBuiltinCommands(commandRegistry, { layout, editorGroups })
commandRegistry.register({
  id: 'view.showExplorer',
  title: 'Show Explorer',
  category: 'View',
  keybinding: pageKeys.showExplorer,
  run: () => showView('explorer'),
})
listen(window, 'keydown', (event) => {
  if (!matchesChord(event, pageKeys.showExplorer)) return
  event.preventDefault()
  showView('explorer')
})
installQuickOpen({ commandRegistry, recentFiles, ...opener })

bridge.aot
  .rootInfo()
  .then(({ isDefault }) => isDefault && opener.openInTab(...sampleDocument))
  .catch(reportUnexpected)

registerXppLanguageFeatures(monaco, languageDocuments)
bridge.lsp.onRestarted(languageDocuments.replayOpenDocuments)
sideBar.add('explorer', createAotExplorer(opener))
sideBar.add('search', createSearchView(opener))

const statusBar = createStatusBar()
initFileCommands({ monaco, editorGroups, openInTab: opener.openInTab, keyChords })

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
const outline = createOutlineView()
layout.registerRightView('outline', 'OUTLINE', outline.element)
followEditor(editorGroups.activeEditor())
editorGroups.onDidChangeActiveEditor(followEditor)
initTabSwitcher(editorGroups)
startSourceControlBadge((count) => activityBar.setBadge('source-control', count))

installZenModeKeys(keyChords)
bridge.build.onMenuBuild(() => dispatch('xpp:build-model'))
const { restartBuild } = followRuns(titleBar)
bridge.onMenuCommand(createMenuCommandDispatcher(editorGroups, () => showView('search'), restartBuild))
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
function wireEditorFeatures(editor: monaco.editor.IStandaloneCodeEditor) {
  applyEditorAppearance(monaco, editor)
  installGoToDefinitionAction(editor)
}

function showView(id: 'explorer' | 'search') {
  sideBar.reveal(id)
  activityBar.setActive(id)
}

/** The views that tell about the active editor. */
function followEditor(editor: monaco.editor.IStandaloneCodeEditor) {
  breadcrumbs.retarget(editor)
  outline.retarget(editor)
  statusBar.trackCursorPosition(editor)
}

/** Whoever hides the view that has the focus would be nowhere. */
function goOnInEditor({ target }: FocusEvent) {
  const isHidden = target instanceof Element && !target.checkVisibility()
  if (isHidden && document.activeElement === document.body) editorGroups.activeEditor().focus()
}
