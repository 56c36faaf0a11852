import type { TarnForgeBridge } from '../../host/bridge/channels'
import type { EditorGroups } from '../editor/editor-groups'
import {
  fileBaseName,
  fileUriToPath,
  languageIdForFile,
  normalizeUri,
  pathToFileUri,
} from '../editor/file-uri'
import { uriLabelParts } from '../editor/uri-label'
import { showToast } from '../toast/toast'

export type FileOpener = ReturnType<typeof createFileOpener>

type Reading = Pick<TarnForgeBridge, 'aot' | 'files' | 'fsops' | 'workspace'>

/** The ways in which the page's views open documents; a place in the text is revealed in the active editor. */
export function createFileOpener(
  editorGroups: EditorGroups,
  { aot, files, fsops, workspace }: Reading,
  onOpened: (uri: string, label: string) => void,
) {
  const opener = {
    openInTab(...[uri, label, text, languageId]: Parameters<EditorGroups['openInActiveGroup']>) {
      editorGroups.openInActiveGroup(uri, label, text, languageId)
      onOpened(uri, label)
    },

    /** Opens a file of the metadata folder by its path below the root. */
    async openSource(relPath: string): Promise<void> {
      opener.openInTab(...(await readSource(relPath)))
    },

    /** Activates the tab that shows the URI, else reads the file; false when it names no file that can be read. */
    async openUri(uri: string, groups = editorGroups.groups()): Promise<boolean> {
      const sought = normalizeUri(uri)
      const strip = groups.find(({ tabs }) => tabs.uris().includes(sought))?.tabs
      if (strip) {
        strip.activate(sought)
        return true
      }
      const file = await readUri(uri).catch(() => null)
      if (file) opener.openInTab(...file)
      return file !== null
    },

    /** Follows a link of the active editor: the place shows there, though another group may have the document. */
    followLink: (uri: string, line: number, column: number) =>
      opener.openLocation(uri, line, column, [editorGroups.activeGroup()]),

    /** The text of a file that need not be open. */
    async readFile(uri: string) {
      const [, , text, languageId] = await readUri(uri)
      return { text, languageId }
    },

    /** Tells the user when there is no such document any more. */
    async openLocation(
      uri: string,
      line: number,
      column: number,
      groups = editorGroups.groups(),
    ): Promise<void> {
      if (await opener.openUri(uri, groups)) reveal(line, column)
      else showToast(`could not open ${uriLabelParts(uri).label}`, 'error')
    },

    async openAtLine(relPath: string, line = 0): Promise<void> {
      await opener.openSource(relPath)
      if (line > 0) reveal(line, 1)
    },

    async openToSide(relPath: string): Promise<void> {
      const source = await readSource(relPath)
      const beside = editorGroups.groups()[1]
      if (beside) beside.editor.focus()
      else editorGroups.splitRight()
      editorGroups.openInActiveGroup(...source)
    },

    /** Does nothing without an open workspace folder. */
    async openWorkspaceFile(relPath: string): Promise<void> {
      const { root } = await workspace.get()
      if (root === null) return
      const answer = await fsops.readFile(relPath)
      if (!answer.ok) throw new Error(answer.error)
      opener.openInTab(...documentOf(`${slashed(root)}/${relPath}`, answer.content))
    },
  }
  return opener

  async function readUri(uri: string) {
    const path = fileUriToPath(uri)
    if (path === null) throw new Error(`${uri} names no file`)
    return readPath(path)
  }

  async function readSource(relPath: string) {
    const [text, root] = await Promise.all([aot.readFile(relPath), metadataRoot()])
    return documentOf(`${root}/${relPath}`, text)
  }

  /** Below the metadata root a file has the URI that the explorer gives it, whatever the letter case of `path`. */
  async function readPath(path: string) {
    const root = await metadataRoot()
    const isBelowRoot = root !== '' && path.toLowerCase().startsWith(`${root.toLowerCase()}/`)
    return isBelowRoot ? readSource(path.slice(root.length + 1)) : documentOf(path, (await files.read(path))!)
  }

  async function metadataRoot() {
    return slashed(await aot.root())
  }

  function reveal(lineNumber: number, column: number) {
    const editor = editorGroups.activeEditor()
    editor.setPosition({ lineNumber, column })
    editor.revealPositionInCenter({ lineNumber, column })
    editor.focus()
  }
}

/** A folder as URIs write it, without a separator at its end. */
const slashed = (folder: string) => folder.replaceAll('\\', '/').replace(/\/$/, '')

/** The arguments that open a document in a tab. */
function documentOf(
  path: string,
  text: string,
): [uri: string, label: string, text: string, languageId: string] {
  return [pathToFileUri(path), fileBaseName(path), text, languageIdForFile(path)]
}
