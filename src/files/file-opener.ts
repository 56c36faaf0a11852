import { findCodeStart, findMethodDeclaration } from '@tarn-forge/common/ax-class-xml'
import { createLatest } from '@tarn-forge/common/latest'
import { LineStarts } from '@tarn-forge/common/line-starts'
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
import type { MovedLines } from '../editor/moved-lines'
import { uriLabelParts } from '../editor/uri-label'
import { showToast } from '../toast/toast'

export type FileOpener = ReturnType<typeof createFileOpener>

/** A document that has been read, as the arguments that open it in a tab. */
type ReadDocument = [uri: string, label: string, text: string, languageId: string]

type Outcome = 'in front' | 'behind' | 'unreadable'

type Reading = Pick<typeof bridge, 'aot' | 'currentContext' | 'files' | 'fsops' | 'workspace'>

/**
 * Opens documents for the page's views. Positions are revealed in the active editor. With `takesFocus`, call these
 * functions in the handler of the user's key or click, and never for what happens in the background.
 */
export function createFileOpener(
  editorGroups: EditorGroups,
  movedLines: Pick<MovedLines, 'atPresentLine'>,
  { aot, currentContext, files, fsops, workspace }: Reading,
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
      await opener.openAtLine(relPath, 0, takesFocus)
    },

    /** Activates the URI's tab, or opens the file. Returns false if it can't be read. */
    async openUri(uri: string): Promise<boolean> {
      let outcome = 'behind' as Outcome
      await editorGroups.focusAfter(async () => {
        outcome = await openOrActivate(uri, editorGroups.groups())
        return outcome === 'in front'
      })
      return outcome !== 'unreadable'
    },

    /** Opens a link target in the active group, even if the other group already has the document. */
    followLink: (uri: string, line: number, column: number) =>
      opener.openLocation(uri, line, column, true, [editorGroups.activeGroup()]),

    /** Reads a file without opening a tab. */
    async readFile(uri: string) {
      const [, , text, languageId] = await readUri(uri)
      return { text, languageId }
    },

    /** Opens a document, at a line if one is given, or shows an error if it no longer exists. */
    async openLocation(
      uri: string,
      line?: number,
      column = 1,
      takesFocus = true,
      groups = editorGroups.groups(),
    ): Promise<void> {
      await open(takesFocus, async () => {
        const outcome = await openOrActivate(uri, groups)
        if (outcome === 'unreadable') showToast(`could not open ${uriLabelParts(uri).label}`, 'error')
        if (outcome === 'in front' && line) reveal(line, column)
        return outcome === 'in front'
      })
    },

    /**
     * Opens a file by its path relative to the metadata root. The cursor goes to what is in this line of the saved file,
     * also if unsaved edits have moved it. With a `method`, it goes to its declaration, if the document has that.
     */
    async openAtLine(relPath: string, line = 0, takesFocus = true, method?: string): Promise<void> {
      await open(takesFocus, async () => {
        const isInFront = await openRead(readSource(relPath))
        const declaration = isInFront && method !== undefined ? declarationOf(method) : null
        if (declaration) reveal(declaration.lineNumber, declaration.column)
        else if (isInFront && line > 0) reveal(presentLine(line), 1)
        return isInFront
      })
    },

    /**
     * Opens an element that has just been created, with the cursor where its code is continued, or only adds a tab if it
     * `isBehind`.
     */
    async openNewElement(relPath: string, isBehind = false): Promise<void> {
      if (isBehind) return editorGroups.openBehind(...(await readSource(relPath)))
      await open(true, async () => {
        const reading = readSource(relPath)
        const isInFront = await openRead(reading)
        const [, , text] = await reading
        const offset = findCodeStart(text)
        if (isInFront && offset !== null) {
          const { line, character } = new LineStarts(text).positionAt(offset)
          reveal(line + 1, character + 1)
        }
        return isInFront
      })
    },

    async openToSide(relPath: string): Promise<void> {
      await editorGroups.focusAfter(async () => {
        const source = await readSource(relPath)
        const beside = editorGroups.groups()[1]
        if (beside) beside.editor.focus()
        else editorGroups.splitRight()
        editorGroups.openInActiveGroup(...source)
        return true
      })
    },

    /** Does nothing without an open workspace folder. */
    async openWorkspaceFile(relPath: string, takesFocus = true): Promise<void> {
      await open(takesFocus, () => openRead(readWorkspaceFile(relPath)))
    },
  }
  return opener

  function open(takesFocus: boolean, openDocument: () => Promise<boolean>) {
    return takesFocus ? editorGroups.focusAfter(openDocument) : openDocument()
  }

  async function openOrActivate(uri: string, groups: EditorGroup[]): Promise<Outcome> {
    const normalizedUri = normalizeUri(uri)
    const strip = groups.find(({ tabs }) => tabs.uris().includes(normalizedUri))?.tabs
    if (strip) {
      requests.cancel()
      strip.activate(normalizedUri)
      return 'in front'
    }
    const reading = readUri(uri).catch(() => null)
    const isInFront = await openRead(reading, groups)
    if ((await reading) === null) return 'unreadable'
    return isInFront ? 'in front' : 'behind'
  }

  /**
   * Opens a document once it has been read. Returns false if it isn't shown, because another one was requested since, or
   * because the user has begun to work in the editor.
   */
  async function openRead(reading: Promise<ReadDocument | null>, groups: EditorGroup[] = []) {
    const isLatest = requests.begin()
    const wasInEditor = editorGroups.hasFocus()
    const document = await reading
    if (!document) return false
    const isInFront = isLatest() && (wasInEditor || !editorGroups.hasFocus())
    // The file can be open under another path than the one that was requested.
    const strip = groups.find(({ tabs }) => tabs.uris().includes(document[0]))?.tabs
    if (!isInFront) editorGroups.openBehind(...document)
    else if (strip) strip.activate(document[0])
    else opener.openInTab(...document, false)
    return isInFront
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
    // After a switch, the same path would lead to a namesake in another customer's folder.
    const { readFile } = currentContext().aot
    const [text, root] = await Promise.all([readFile(relPath), aot.root()])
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

  /** Returns where a line of the saved file is in the active editor. */
  function presentLine(line: number) {
    const file = editorGroups.activeEditor().getModel()!.uri.toString()
    return movedLines.atPresentLine({ file, line }).line
  }

  /** Searches the active editor, whose text can be newer than the file. */
  function declarationOf(method: string) {
    const document = editorGroups.activeEditor().getModel()!
    const offset = findMethodDeclaration(document.getValue(), method)
    return offset === null ? null : document.getPositionAt(offset)
  }

  /** Moves the active editor's cursor and scrolls to it. */
  function reveal(lineNumber: number, column: number) {
    const editor = editorGroups.activeEditor()
    // An editor that has just replaced the welcome page has not measured itself yet.
    editor.layout()
    editor.setPosition({ lineNumber, column })
    editor.revealPositionInCenter({ lineNumber, column })
  }
}

/** Converts a folder path to forward slashes and removes the trailing one. */
const toForwardSlashes = (folder: string) => folder.replaceAll('\\', '/').replace(/\/$/, '')
