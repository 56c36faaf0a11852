import { existsSync, statSync } from 'node:fs'
import { isAbsolute, join, relative, resolve } from 'node:path'
import { blockThread } from '@tarn-forge/common/block-thread'
import { fsPathToCanonicalUri } from '@tarn-forge/common/canonical-file-uri'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { LineStarts, type Position } from '@tarn-forge/common/line-starts'
import { shareNextRun } from '@tarn-forge/common/task-queue'
import {
  type IndexHandle,
  indexFiles,
  indexFolderTiered,
  isElementFolder,
  isUpToDate,
  openIndex,
  openIndexForReading,
  readFingerprint,
  reindexChangedAsync,
} from '@tarn-forge/metadata-index'
import type { FileVersion } from '@tarn-forge/metadata-index/element-file'
import { readElementFile } from '@tarn-forge/metadata-index/element-file'
import { type Element, readElement } from '@tarn-forge/metadata-index/element-xml'
import { openMetadataTree } from '@tarn-forge/metadata-index/metadata-tree'
import type { Location } from 'vscode-languageserver/node'
import { wordOffsets } from './words'

/** An index, with the folder that its file paths are relative to. */
export interface WorkspaceIndex {
  root: string
  index: IndexHandle
  /** Whether all source words are indexed. Reference counts are wrong until then. */
  complete: boolean
  /**
   * The documents that are open in the editor, by canonical URI. Their text can be newer than their file, and the
   * index has the positions of the file.
   */
  openDocuments: OpenDocuments
  close(): void
}

export interface DocumentText {
  getText(): string
}

export type OpenDocuments = ReadonlyMap<string, DocumentText>

const ATTACH_RETRY_MS = 400
/** SQLite's busy timeout, for attaching and for later queries. */
const LOCK_TIMEOUT_MS = 100
/** From this many files on, indexing in this process would block too long, so it is left to the host's worker. */
const LARGE_FOLDER_FILES = 5000

/**
 * Attaches the database that the host's worker writes. Returns null if it is missing or unreadable. Blocks between
 * retries, so that no request is handled while the index is being replaced.
 */
export function openWorkspaceDb(
  dbPath: string,
  fallbackRoot: string,
  openDocuments: OpenDocuments,
  onFailed: (message: string) => void,
  retries = 5,
): WorkspaceIndex | null {
  if (!existsSync(dbPath)) return null
  for (let attempt = 1; ; attempt++) {
    try {
      return attach(dbPath, fallbackRoot, openDocuments)
    } catch (error) {
      if (attempt > retries) {
        const reason = `after ${attempt} attempts: ${messageOf(error)}`
        onFailed(`[xpp-ls] failed to attach to index DB ${dbPath} ${reason}`)
        return null
      }
      blockThread(ATTACH_RETRY_MS)
    }
  }
}

function attach(dbPath: string, fallbackRoot: string, openDocuments: OpenDocuments): WorkspaceIndex {
  const index = openIndexForReading(dbPath, LOCK_TIMEOUT_MS)
  return closeOnError(index, () => {
    const { root, startedRoot } = readFingerprint(index)
    return {
      root: root ?? startedRoot ?? fallbackRoot,
      index,
      complete: root !== null,
      openDocuments,
      close: index.close,
    }
  })
}

/** An index in memory, which is not updated by anyone else. */
interface OwnIndex {
  workspace: WorkspaceIndex
  indexed: Promise<void>
  /**
   * Indexes files and folders that have changed on disk, given by their absolute paths. Returns whether there can be
   * elements among them.
   */
  update(paths: string[]): Promise<boolean>
}

/** More files, such as those of another branch, are found by a scan that lets requests pass. */
const MAX_FILES_AT_ONCE = 50

/**
 * Indexes the folder in memory, for clients that provide no database. The index can be used at once and grows while
 * `indexed` is pending. Closing it cancels the rest.
 */
export function openWorkspace(root: string, openDocuments: OpenDocuments): OwnIndex {
  const index = openIndex()
  let isClosed = false
  const workspace: WorkspaceIndex = {
    root: resolve(root),
    index,
    complete: false,
    openDocuments,
    close() {
      isClosed = true
      index.close()
    },
  }
  const indexed = indexFolderTiered(index, root, { shouldStop: () => isClosed }).then(() => {
    workspace.complete = true
  })
  const scan = shareNextRun(async () => {
    await indexed
    if (!isClosed) await reindexChangedAsync(index, root, undefined, undefined, () => isClosed)
  })
  async function update(paths: string[]) {
    if (isClosed) return false
    const changed = paths.flatMap((path) => {
      const inRoot = relative(workspace.root, path)
      // The path remains absolute on another drive.
      return isAbsolute(inRoot) ? [] : inRoot.replaceAll('\\', '/')
    })
    const files = changed.filter((path) => /\.xml$/i.test(path))
    // Clients report a renamed folder without the files in it.
    const hasFolder = () =>
      changed.some((path) => !files.includes(path) && isElementFolder(index, workspace.root, path))
    if (files.length > MAX_FILES_AT_ONCE || hasFolder()) {
      await scan()
      return true
    }
    const outdated = files.filter((path) => !isUpToDate(index, workspace.root, path))
    indexFiles(index, workspace.root, outdated)
    return files.length > 0
  }
  return { workspace, indexed, update }
}

function closeOnError<T>(index: IndexHandle, work: () => T): T {
  try {
    return work()
  } catch (error) {
    index.close()
    throw error
  }
}

export function isLargeFolder(root: string): boolean {
  const tree = openMetadataTree(root)
  let files = 0
  for (const folder of tree.descriptors) files += folder.files.length
  for (const folder of tree.elements(() => false)) {
    files += folder.files.length
    if (files >= LARGE_FOLDER_FILES) return true
  }
  return files >= LARGE_FOLDER_FILES
}

export function locationOf(
  { root }: WorkspaceIndex,
  filePath: string,
  start: Position,
  length: number,
): Location {
  const end = { line: start.line, character: start.character + length }
  return { uri: fsPathToCanonicalUri(join(root, filePath)), range: { start, end } }
}

/** An indexed name. Line and column are null until its file has been parsed. */
export interface NamedRow {
  name: string
  file_path: string
  name_line: number | null
  name_column: number | null
}

/** Returns the location of a name, searching its file if the index has no position. Returns null if not found. */
export function locateName(workspace: WorkspaceIndex, row: NamedRow): Location | null {
  const { name, file_path, name_line, name_column } = row
  const indexed =
    name_line === null || name_column === null ? null : { line: name_line - 1, character: name_column - 1 }
  const openText = openTextOf(workspace, file_path)
  if (indexed && openText === undefined) return locationOf(workspace, file_path, indexed, name.length)
  const text = openText ?? readFileOnDisk(join(workspace.root, file_path))
  if (text === null) return null
  const [first = -1, ...others] = nameTagOffsets(text, name)
  let offset = first
  if (indexed && others.length > 0) {
    // The data sources of a form, for example, have methods of the same name. Their order rarely changes.
    const saved = readFileOnDisk(join(workspace.root, file_path)) ?? ''
    const savedOffset = new LineStarts(saved).offsetAt(indexed.line, indexed.character)
    offset = [first, ...others][nameTagOffsets(saved, name).indexOf(savedOffset)] ?? first
  }
  if (offset === -1) [offset = -1] = wordOffsets(text, name)
  if (offset === -1) return null
  return locationOf(workspace, file_path, new LineStarts(text).positionAt(offset), name.length)
}

function nameTagOffsets(text: string, name: string): number[] {
  return [...wordOffsets(text, name)].filter(
    (offset) => text.startsWith('<Name>', offset - '<Name>'.length) && text[offset + name.length] === '<',
  )
}

/** Returns the current text of an indexed file. Null if it can't be read: the index may be older than the disk. */
export function readIndexedFile(workspace: WorkspaceIndex, filePath: string): string | null {
  return openTextOf(workspace, filePath) ?? readFileOnDisk(join(workspace.root, filePath))
}

export function openTextOf({ root, openDocuments }: WorkspaceIndex, filePath: string): string | undefined {
  return openDocuments.size === 0
    ? undefined
    : openDocuments.get(fsPathToCanonicalUri(join(root, filePath)))?.getText()
}

/** Returns the version of an indexed file on disk; null if it is open or missing. */
export function versionOf(workspace: WorkspaceIndex, filePath: string): FileVersion | null {
  if (openTextOf(workspace, filePath) !== undefined) return null
  const stats = statSync(join(workspace.root, filePath), { throwIfNoEntry: false })
  return stats ? { size: stats.size, modified: stats.mtimeMs } : null
}

const openElements = new WeakMap<object, { text: string; element: Element | null }>()

/** Returns the element of an open document; null if it isn't open, or while its XML can't be read. */
export function openElementOf({ root, openDocuments }: WorkspaceIndex, filePath: string): Element | null {
  const document = openDocuments.size > 0 && openDocuments.get(fsPathToCanonicalUri(join(root, filePath)))
  if (!document) return null
  const text = document.getText()
  const known = openElements.get(document)
  if (known?.text === text) return known.element
  const element = readElement(text)
  openElements.set(document, { text, element })
  return element
}

/** Returns null if the file can't be read. */
export function readFileOnDisk(path: string): string | null {
  try {
    return readElementFile(path).text
  } catch {
    return null
  }
}
