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

/** Opens documents for the page's views. Positions are revealed in the active editor. */
export function createFileOpener(
  editorGroups: EditorGroups,
  { aot, files, fsops, workspace }: Reading,
  onOpened: (uri: string, label: string) => void,
) {
  const opener = {
    openInTab(...[uri, label, ...document]: Parameters<EditorGroups['openInActiveGroup']>) {
      editorGroups.openInActiveGroup(uri, label, ...document)
      onOpened(uri, label)
    },

    /** Opens a file by its path relative to the metadata root. */
    async openSource(relPath: string, takesFocus = true): Promise<void> {
      opener.openInTab(...(await readSource(relPath)), takesFocus)
    },

    /** Activates the URI's tab, or opens the file. Returns false if it can't be read. */
    async openUri(uri: string, groups = editorGroups.groups(), mayTakeFocus = () => true): Promise<boolean> {
      const normalizedUri = normalizeUri(uri)
      const strip = groups.find(({ tabs }) => tabs.uris().includes(normalizedUri))?.tabs
      if (strip) {
        strip.activate(normalizedUri)
        return true
      }
      const file = await readUri(uri).catch(() => null)
      if (file) opener.openInTab(...file, mayTakeFocus())
      return file !== null
    },

    /** Opens a link target in the active group, even if the other group already has the document. */
    followLink: (uri: string, line: number, column: number) =>
      opener.openLocation(uri, line, column, [editorGroups.activeGroup()]),

    /** Reads a file without opening a tab. */
    async readFile(uri: string) {
      const [, , text, languageId] = await readUri(uri)
      return { text, languageId }
    },

    /**
     * Opens a document, at a line if one is given, or shows an error if it no longer exists. `mayTakeFocus` is asked
     * once the file has been read.
     */
    async openLocation(
      uri: string,
      line?: number,
      column = 1,
      groups = editorGroups.groups(),
      mayTakeFocus = () => true,
    ): Promise<void> {
      if (!(await opener.openUri(uri, groups, mayTakeFocus)))
        showToast(`could not open ${uriLabelParts(uri).label}`, 'error')
      else if (line) reveal(line, column, mayTakeFocus())
      else if (mayTakeFocus()) editorGroups.activeEditor().focus()
    },

    async openAtLine(relPath: string, line = 0, takesFocus = true): Promise<void> {
      await opener.openSource(relPath, takesFocus)
      if (line > 0) reveal(line, 1, takesFocus)
    },

    /** Moves the active editor's cursor, scrolls to it and focuses the editor. */
    reveal,

    async openToSide(relPath: string): Promise<void> {
      const source = await readSource(relPath)
      const beside = editorGroups.groups()[1]
      if (beside) beside.editor.focus()
      else editorGroups.splitRight()
      editorGroups.openInActiveGroup(...source)
    },

    /** Does nothing without an open workspace folder. */
    async openWorkspaceFile(relPath: string, takesFocus = true): Promise<void> {
      const { root } = await workspace.get()
      if (root === null) return
      const result = await fsops.readFile(relPath)
      if (!result.ok) throw new Error(result.error)
      opener.openInTab(...documentOf(`${toForwardSlashes(root)}/${relPath}`, result.content), takesFocus)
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

  /** Files under the metadata root get the explorer's URI for them, regardless of the case of `path`. */
  async function readPath(path: string) {
    const root = await metadataRoot()
    const isBelowRoot = root !== '' && path.toLowerCase().startsWith(`${root.toLowerCase()}/`)
    return isBelowRoot ? readSource(path.slice(root.length + 1)) : documentOf(path, (await files.read(path))!)
  }

  async function metadataRoot() {
    return toForwardSlashes(await aot.root())
  }

  function reveal(lineNumber: number, column: number, takesFocus = true) {
    const editor = editorGroups.activeEditor()
    // An editor that has just replaced the welcome page has not measured itself yet.
    editor.layout()
    editor.setPosition({ lineNumber, column })
    editor.revealPositionInCenter({ lineNumber, column })
    if (takesFocus) editor.focus()
  }
}

/** Converts a folder path to forward slashes and removes the trailing one. */
const toForwardSlashes = (folder: string) => folder.replaceAll('\\', '/').replace(/\/$/, '')

/** The arguments that open a document in a tab. */
function documentOf(
  path: string,
  text: string,
): [uri: string, label: string, text: string, languageId: string] {
  return [pathToFileUri(path), fileBaseName(path), text, languageIdForFile(path)]
}
