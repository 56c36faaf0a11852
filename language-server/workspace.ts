import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { blockThread } from '@tarn-forge/common/block-thread'
import { fsPathToCanonicalUri } from '@tarn-forge/common/canonical-file-uri'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { LineStarts, type Position } from '@tarn-forge/common/line-starts'
import {
  type IndexHandle,
  indexFolder,
  openIndex,
  openIndexForReading,
  readFingerprint,
} from '@tarn-forge/metadata-index'
import { readElementFile } from '@tarn-forge/metadata-index/element-file'
import { openMetadataTree } from '@tarn-forge/metadata-index/metadata-tree'
import type { Location } from 'vscode-languageserver/node'
import { wordPlaces } from './words'

/** An index, with the folder that its file paths are relative to. */
export interface WorkspaceIndex {
  root: string
  index: IndexHandle
  /** Whether every word of every source is in it; before that, counting would give wrong numbers. */
  complete: boolean
  close(): void
}

const ATTACH_RETRY_MS = 400
/** How long an attempt, and later a question, waits for a lock by itself. */
const LOCK_TIMEOUT_MS = 100
/** From so many files on, the host's worker is done sooner than anyone wants to wait here. */
const LARGE_FOLDER = 5000

/**
 * Attaches the database that the host's worker writes; null when there is none or it can't be read. The process
 * waits between the attempts, so that no request falls between two indexes.
 */
export function openWorkspaceDb(dbPath: string, fallbackRoot = '', retries = 5): WorkspaceIndex | null {
  if (!existsSync(dbPath)) return null
  for (let attempt = 1; ; attempt++) {
    try {
      return attach(dbPath, fallbackRoot)
    } catch (error) {
      if (attempt > retries) {
        const reason = `after ${attempt} attempts: ${messageOf(error)}`
        process.stderr.write(`[xpp-ls] failed to attach to index DB ${dbPath} ${reason}\n`)
        return null
      }
      blockThread(ATTACH_RETRY_MS)
    }
  }
}

function attach(dbPath: string, fallbackRoot: string): WorkspaceIndex {
  const index = openIndexForReading(dbPath, LOCK_TIMEOUT_MS)
  return orClose(index, () => {
    const { root, startedRoot } = readFingerprint(index)
    return { root: root ?? startedRoot ?? fallbackRoot, index, complete: root !== null, close: index.close }
  })
}

/** Indexes the folder in memory, for clients that bring no database. */
export function openWorkspace(root: string): WorkspaceIndex {
  const index = openIndex()
  return orClose(index, () => {
    indexFolder(index, root)
    return { root: resolve(root), index, complete: true, close: index.close }
  })
}

function orClose<T>(index: IndexHandle, work: () => T): T {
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
    if (files >= LARGE_FOLDER) return true
  }
  return files >= LARGE_FOLDER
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

/** A name as the index knows it: line and column are null until its file has been read. */
export interface NamedRow {
  name: string
  file_path: string
  name_line: number | null
  name_column: number | null
}

/** Where the name stands; null when not even its file can tell. */
export function placeName(workspace: WorkspaceIndex, row: NamedRow): Location | null {
  const { name, file_path, name_line, name_column } = row
  if (name_line !== null && name_column !== null) {
    const start = { line: name_line - 1, character: name_column - 1 }
    return locationOf(workspace, file_path, start, name.length)
  }
  const text = readIndexedFile(workspace, file_path)
  if (text === null) return null
  const tag = text.indexOf(`<Name>${name}</Name>`)
  const [offset = -1] = tag === -1 ? wordPlaces(text, name) : [tag + '<Name>'.length]
  if (offset === -1) return null
  return locationOf(workspace, file_path, new LineStarts(text).positionAt(offset), name.length)
}

/** Null when the file can't be read: the index may be older than the disk. */
export function readIndexedFile({ root }: WorkspaceIndex, filePath: string): string | null {
  try {
    return readElementFile(join(root, filePath)).text
  } catch {
    return null
  }
}
