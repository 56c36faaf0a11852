/*
 * Builds the services of the page in the order of their dependencies and connects them to each
 * other. Nothing here is awaited: what needs the host's answer, such as the settings, arrives
 * later through callbacks. The editor's global setup comes first, then the layout with what sits
 * in it, then the services for files, and at last the menus, the build output and the commands.
 * Features receive the returned object and add their parts to it.
 */
import { bridge } from '../bridge'
import { createBuildDrawer } from '../build/build-drawer'
import { registerBuiltinCommands } from '../commands/built-in-commands'
import { createCommandRegistry } from '../commands/command-registry'
import { disableShortcutsInDialogs } from '../commands/dialog-shortcuts'
import { createKeyChords } from '../commands/key-chords'
import { createMenus } from '../commands/menus'
import * as monaco from '../editor/code-editor'
import { endsEditorChord } from '../editor/editor-chords'
import type { EditorGroup } from '../editor/editor-group'
import { createEditorGroups } from '../editor/editor-groups'
import { trackMovedLines } from '../editor/moved-lines'
import { createDocuments } from '../files/documents'
import { createFileOpener } from '../files/file-opener'
import { createSaving } from '../files/saving'
import { registerDocumentLanguages } from '../language/document-languages'
import { createLanguageDocuments } from '../language/language-documents'
import { registerXppLanguage } from '../language/xpp-language'
import { createSideBar } from '../layout/side-bar'
import { createWorkbenchLayout } from '../layout/workbench-layout'
import { createRecentFiles } from '../quick-open/recent-files'
import { createStatusBar } from '../status-bar/status-bar'
import { startTheme } from '../theme/theme'
import { createWindowSettings } from './window-settings'
import type { Workbench } from './workbench'

/** Creates the shared services without waiting for the host. Throws when the page skeleton is incomplete. */
export function createWorkbench(): Workbench {
  disableShortcutsInDialogs()
  // The worker, the languages and the theme must be set up before the first editor is created.
  monaco.installEditorWorker()
  registerXppLanguage(monaco)
  registerDocumentLanguages(monaco)
  // Must exist before the theme starts, which takes its choice from these settings.
  const settings = createWindowSettings(bridge.settings)
  startTheme(settings, monaco.editor.setTheme)

  const layout = createWorkbenchLayout()
  const sideBar = createSideBar(layout)
  const statusBar = createStatusBar(monaco)
  const keyChords = createKeyChords(endsEditorChord)
  const editorGroups = createEditorGroups(layout.center, monaco)
  // Activating a tab in a group brings the editors into view, in case the center shows something
  // else.
  const showEditorsForTabs = ({ tabs }: EditorGroup) => tabs.onActivate(layout.showEditors)
  // Covers the groups that exist by now; the subscription below covers those that a split creates
  // later.
  editorGroups.groups().forEach(showEditorsForTabs)
  editorGroups.onDidCreateGroup(showEditorsForTabs)

  const recentFiles = createRecentFiles()
  const documents = createDocuments(editorGroups)
  // Without this, the list of recent files would keep the old path of a renamed document.
  documents.onRename(recentFiles.followRename)
  const movedLines = trackMovedLines(monaco, documents)
  // The opener records what it opens as recent, so the list has to be created first.
  const opener = createFileOpener(editorGroups, movedLines, bridge, recentFiles.recordRecentFile)
  const saving = createSaving(documents, { monaco, editorGroups, opener })
  const languageDocuments = createLanguageDocuments()

  const menus = createMenus()
  const buildDrawer = createBuildDrawer({ layout, opener, menus, movedLines })
  const commands = createCommandRegistry()
  // Registered before any feature gets the registry, which puts the built-in commands ahead of
  // theirs.
  registerBuiltinCommands(commands, { editorGroups, menus })

  return {
    monaco,
    layout,
    sideBar,
    statusBar,
    buildDrawer,
    commands,
    menus,
    keyChords,
    editorGroups,
    documents,
    movedLines,
    saving,
    opener,
    recentFiles,
    languageDocuments,
    settings,
  }
}
