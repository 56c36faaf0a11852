import { createLatest } from '@tarn-forge/common/latest'
import type { bridge } from '../bridge'
import type { EditorGroup } from '../editor/editor-group'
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

/** A document that has been read, as the arguments that open it in a tab. */
type ReadDocument = [uri: string, label: string, text: string, languageId: string]

type Reading = Pick<typeof bridge, 'aot' | 'files' | 'fsops' | 'workspace'>

/** Opens documents for the page's views. Positions are revealed in the active editor. */
export function createFileOpener(
  editorGroups: EditorGroups,
  { aot, files, fsops, workspace }: Reading,
  onOpened: (uri: string, label: string) => void,
) {
  /** Files are read in parallel. The one that was requested last is shown, even if it is read first. */
  const requests = createLatest()

  const opener = {
    openInTab(...[uri, label, ...document]: Parameters<EditorGroups['openInActiveGroup']>) {
      editorGroups.openInActiveGroup(uri, label, ...document)
      onOpened(uri, label)
    },

    documentPath,

    /** Opens a file by its path relative to the metadata root. */
    async openSource(relPath: string, takesFocus = true): Promise<void> {
      await openRead(readSource(relPath), () => takesFocus)
    },

    /** Activates the URI's tab, or opens the file. Returns false if it can't be read. */
    async openUri(uri: string): Promise<boolean> {
      return (await openOrActivate(uri, editorGroups.groups(), () => true)) !== 'unreadable'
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
      const outcome = await openOrActivate(uri, groups, mayTakeFocus)
      if (outcome === 'unreadable') showToast(`could not open ${uriLabelParts(uri).label}`, 'error')
      else if (outcome === 'behind') return
      else if (line) reveal(line, column, mayTakeFocus())
      else if (mayTakeFocus()) editorGroups.activeEditor().focus()
    },

    async openAtLine(relPath: string, line = 0, takesFocus = true): Promise<void> {
      const isInFront = await openRead(readSource(relPath), () => takesFocus)
      if (isInFront && line > 0) reveal(line, 1, takesFocus)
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
      await openRead(readWorkspaceFile(relPath), () => takesFocus)
    },
  }
  return opener

  async function openOrActivate(uri: string, groups: EditorGroup[], mayTakeFocus: () => boolean) {
    const normalizedUri = normalizeUri(uri)
    const strip = groups.find(({ tabs }) => tabs.uris().includes(normalizedUri))?.tabs
    if (strip) {
      requests.cancel()
      strip.activate(normalizedUri)
      return 'in front'
    }
    const reading = readUri(uri).catch(() => null)
    const isInFront = await openRead(reading, mayTakeFocus, groups)
    if ((await reading) === null) return 'unreadable'
    return isInFront ? 'in front' : 'behind'
  }

  /** Opens a document once it has been read. Returns false if it isn't shown, because another one was requested since. */
  async function openRead(
    reading: Promise<ReadDocument | null>,
    mayTakeFocus: () => boolean,
    groups: EditorGroup[] = [],
  ) {
    const isLatest = requests.begin()
    const document = await reading
    if (!document) return false
    // The file can be open under another path than the one that was requested.
    const strip = groups.find(({ tabs }) => tabs.uris().includes(document[0]))?.tabs
    if (!isLatest()) editorGroups.openBehind(...document)
    else if (strip) strip.activate(document[0])
    else opener.openInTab(...document, mayTakeFocus())
    return isLatest()
  }

  async function readWorkspaceFile(relPath: string) {
    const { root } = await workspace.get()
    if (root === null) return null
    const result = await fsops.readFile(relPath)
    if (!result.ok) throw new Error(result.error)
    return documentOf(`${toForwardSlashes(root)}/${relPath}`, result.content)
  }

  async function readUri(uri: string) {
    const path = fileUriToPath(uri)
    if (path === null) throw new Error(`${uri} names no file`)
    const text = await files.read(path)
    return documentOf(path, text!)
  }

  async function readSource(relPath: string) {
    const [text, root] = await Promise.all([aot.readFile(relPath), aot.root()])
    return documentOf(`${toForwardSlashes(root)}/${relPath}`, text)
  }

  async function documentOf(givenPath: string, text: string): Promise<ReadDocument> {
    const path = await documentPath(givenPath)
    return [pathToFileUri(path), fileBaseName(path), text, languageIdForFile(path)]
  }

  /** The path under which the editors open the file. Take a document's URI from it, so that each file has only one. */
  function documentPath(path: string): Promise<string> {
    const uris = editorGroups.groups().flatMap(({ tabs }) => tabs.uris())
    return files.documentPath(
      path,
      uris.flatMap((uri) => fileUriToPath(uri) ?? []),
    )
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
