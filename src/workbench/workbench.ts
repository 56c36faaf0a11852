import type * as Monaco from 'monaco-editor/editor.js'
import type { BuildDrawer } from '../build/build-drawer'
import type { CommandRegistry } from '../commands/command-registry'
import type { KeyChords } from '../commands/key-chords'
import type { Menus } from '../commands/menus'
import type { EditorGroups } from '../editor/editor-groups'
import type { MovedLines } from '../editor/moved-lines'
import type { Documents } from '../files/documents'
import type { FileOpener } from '../files/file-opener'
import type { Saving } from '../files/saving'
import type { LanguageDocuments } from '../language/language-documents'
import type { SideBar } from '../layout/side-bar'
import type { WorkbenchLayout } from '../layout/workbench-layout'
import type { RecentFiles } from '../quick-open/recent-files'
import type { StatusBar } from '../status-bar/status-bar'
import type { WindowSettings } from './window-settings'

/** The page's shared services. Each feature's `start.ts` receives them and registers what the feature adds. */
export interface Workbench {
  monaco: typeof Monaco
  /** The bottom panel and the right side bar. */
  layout: WorkbenchLayout
  /** The left side bar and the activity bar. */
  sideBar: SideBar
  statusBar: StatusBar
  /** The OUTPUT tab of the bottom panel. */
  buildDrawer: BuildDrawer
  /** The palette's commands. The built-in ones come first, whatever a feature adds. */
  commands: CommandRegistry
  menus: Menus
  keyChords: KeyChords
  editorGroups: EditorGroups
  documents: Documents
  movedLines: MovedLines
  saving: Saving
  opener: FileOpener
  recentFiles: RecentFiles
  languageDocuments: LanguageDocuments
  settings: WindowSettings
}
