import { isClassDeclaration } from '@tarn-forge/common/ax-class-xml'
import { canonicalUriToFsPath } from '@tarn-forge/common/canonical-file-uri'
import type { FileVersion } from '@tarn-forge/metadata-index/element-file'
import { keepWhileUnchanged } from '@tarn-forge/metadata-index/keep-while-unchanged'
import { readMethodHeader } from '@tarn-forge/metadata-index/xpp-header'
import { type DocumentText, readFileOnDisk, versionOf, type WorkspaceIndex } from './workspace'

/** Each takes some hundred bytes. */
const MAX_KEPT_FILES = 30_000
/** A file with more references is searched again. */
const MAX_KEPT_PER_FILE = 50

type Kept<T> = Map<string, FileVersion & { found: T[] }>

/**
 * Keeps what a search has found in each file, until that file, the index, or a declaration in an open document changes.
 * An editor counts the same references after each pause in typing, and most files have none.
 */
export function createFileResults<T>() {
  const keptIn = keepWhileUnchanged(() => ({ current: { declarations: '', files: new Map() as Kept<T> } }))

  /** Returns a function that reads a file only if the results of the same search in it aren't known. */
  return (workspace: WorkspaceIndex) => {
    const kept = keptIn(workspace.index)
    const declarations = unsavedDeclarations(workspace)
    if (kept.current.declarations !== declarations) kept.current = { declarations, files: new Map() }
    // Another search may replace the map meanwhile, because it sees other documents.
    const { files } = kept.current
    return (search: string, file: string, read: () => T[]): T[] => {
      const version = versionOf(workspace, file)
      if (!version) return read()
      const key = `${search}\n${file}`
      const known = files.get(key)
      if (known?.size === version.size && known.modified === version.modified) return known.found
      const found = read()
      const [oldest] = files.keys()
      if (files.size >= MAX_KEPT_FILES) files.delete(oldest!)
      if (found.length <= MAX_KEPT_PER_FILE) files.set(key, { ...version, found })
      return found
    }
  }
}

/** Returns what the open documents declare otherwise than their files. The code in their methods doesn't count. */
function unsavedDeclarations(workspace: WorkspaceIndex): string {
  return Array.from(workspace.openDocuments, ([uri, document]) => {
    let declarations = unsaved.get(document)
    if (declarations === undefined) {
      const current = declarationsIn(document.getText())
      const saved = declarationsIn(readFileOnDisk(canonicalUriToFsPath(uri) ?? '') ?? '')
      unsaved.set(document, (declarations = current === saved ? '' : `${uri}\n${current}`))
    }
    return declarations
  }).join('')
}

const unsaved = new WeakMap<DocumentText, string>()

/** Returns the text of an element file without the bodies of its methods. */
function declarationsIn(xml: string): string {
  return xml.replace(/(?<=<Source><!\[CDATA\[)[\s\S]*?(?=\]\]>)/g, (source) =>
    isClassDeclaration(source) ? source : (readMethodHeader(source).signature ?? source),
  )
}
