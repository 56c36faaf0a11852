import { statSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { isMissing } from '@tarn-forge/common/is-missing'
import { type FolderEntry, listFolderSync } from '@tarn-forge/metadata-index/list-folder'
import { runInSlices, type ScanSteps } from './scan-steps'

/** In the installed folder itself, so that the record stays with its files. One line of JSON per folder. */
const RECORD_FILE = '.tarn-forge-installed'

interface FolderRecord {
  /** Relative to the installed folder; empty for that folder. */
  path: string
  folders: string[]
  files: [name: string, size: number, modified: number][]
}

/** Records what an archive has installed, so that `findOwnFiles` can later tell what the developer has added. */
export async function recordInstalledFiles(folder: string): Promise<void> {
  const lines: string[] = []
  await runInSlices(describeTree(folder, '', lines))
  await writeFile(join(folder, RECORD_FILE), lines)
}

/**
 * Returns the files that are new or changed since they were recorded, by their relative paths. A new folder counts as
 * one, and ends in a separator. Returns null if there is no complete record, or a file can't be examined.
 */
export async function findOwnFiles(folder: string): Promise<string[] | null> {
  try {
    const lines = (await readFile(join(folder, RECORD_FILE), 'utf8')).split('\n')
    return await runInSlices(compare(folder, lines))
  } catch {
    return null
  }
}

function* compare(folder: string, lines: string[]): ScanSteps<string[] | null> {
  const ownFiles: string[] = []
  const missing = new Set([''])
  for (const line of lines.filter(Boolean)) {
    const record: FolderRecord = JSON.parse(line)
    missing.delete(record.path)
    for (const name of record.folders) missing.add(join(record.path, name))
    const now = yield* describeFolder(folder, record.path)
    for (const name of changedNames(record, now)) ownFiles.push(join(record.path, name))
  }
  return missing.size === 0 ? ownFiles : null
}

function changedNames(before: FolderRecord, now: FolderRecord): string[] {
  const folders = new Set(before.folders)
  const files = new Map(before.files.map(([name, size, modified]) => [name, { size, modified }]))
  const isChanged = ([name, size, modified]: FolderRecord['files'][number]) =>
    files.get(name)?.size !== size || files.get(name)?.modified !== modified
  return [
    ...now.folders.filter((name) => !folders.has(name)).map((name) => name + sep),
    ...now.files.filter(isChanged).map(([name]) => name),
  ]
}

function* describeTree(folder: string, path: string, lines: string[]): ScanSteps<void> {
  const record = yield* describeFolder(folder, path)
  lines.push(`${JSON.stringify(record)}\n`)
  for (const name of record.folders) yield* describeTree(folder, join(path, name), lines)
}

/** Synchronous, because asynchronous calls take several times as long for 100,000s of files. */
function* describeFolder(folder: string, path: string): ScanSteps<FolderRecord> {
  const record: FolderRecord = { path, folders: [], files: [] }
  for (const entry of listExisting(join(folder, path))) {
    const { name } = entry
    if (entry.isDirectory()) record.folders.push(name)
    else if (name !== RECORD_FILE) {
      const { size, mtimeMs } = statSync(join(folder, path, name))
      record.files.push([name, size, mtimeMs])
    }
    yield
  }
  return record
}

function listExisting(folder: string): FolderEntry[] {
  try {
    return listFolderSync(folder)
  } catch (error) {
    if (isMissing(error)) return []
    throw error
  }
}
