import { createHash } from 'node:crypto'
import { existsSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { errorCode } from '@tarn-forge/common/error-code'
import { removeWhenFree } from '../../disk/temporary-file'
import { retryLonger } from './retry-longer'

/** The version that an index entry gets, or null to remove the entry. */
export type StagedVersion = { id: string; mode: number } | null

interface Entry {
  /** Timestamps, size, mode, id and flags, as they are stored. */
  fields: Buffer
  /** In latin1, one character for each byte, so that a comparison of names has git's order. */
  name: string
}

const SUBMODULE_MODE = 0o160000
const HEADER_LENGTH = 12
const CHECKSUM_LENGTH = 20
const ID_LENGTH = 20
const MTIME_OFFSET = 8
const MODE_OFFSET = 24
const UID_OFFSET = 28
const SIZE_OFFSET = 36
const ID_OFFSET = 40
const FLAGS_OFFSET = 60
const FIELDS_LENGTH = 62
const EXTENDED_FLAG = 0x4000
const MAX_NAME_LENGTH_FLAG = 0xfff
/** A million long paths have fewer characters. Version 4 shares prefixes, so a small file can stand for gigabytes. */
const MAX_NAMES_LENGTH = 256 * 1024 * 1024
/** These stay valid when entries change. The others cache what can be computed again. */
const KEPT_EXTENSIONS = ['REUC', 'NAME']

/**
 * Follows git's locking protocol: `edit` receives the index, and returns the new one or null to leave it. Throws if
 * another process holds the lock.
 */
export function replaceIndex(path: string, edit: (content: Buffer) => Buffer | null): void {
  const lock = `${path}.lock`
  takeLock(lock)
  try {
    const content = edit(readFileSync(path))
    if (content) {
      retryLonger(() => writeFileSync(lock, content))
      retryLonger(() => renameSync(lock, path))
    } else removeWhenFree(lock)
  } catch (error) {
    removeWhenFree(lock)
    throw error
  }
}

/** Creates the lock file. The error for one that another git holds makes the caller retry. */
export function takeLock(lock: string, content = ''): void {
  try {
    writeFileSync(lock, content, { flag: 'wx', flush: true })
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error
    throw new Error(`the repository is locked — if no other git is running, delete ${lock}`, { cause: error })
  }
}

/**
 * Stages versions that the repository has already. libgit2 can only stage what is in the working tree. `findChanged`
 * returns those of the paths whose files differ from what is staged.
 */
export function stageVersions(
  path: string,
  versions: Map<string, StagedVersion>,
  findChanged: (paths: string[]) => string[],
): void {
  const written = Math.floor(statSync(path).mtimeMs / 1000)
  const changes = new Map([...versions].map(([name, version]) => [toBytes(name), version]))
  replaceIndex(path, (content) => editIndex(content, changes, written, findChanged))
}

/**
 * Returns the index `refreshed`, in which libgit2 has updated file sizes and timestamps, with the names of `content`.
 * Where the file system ignores letter case, libgit2 also takes over the names on disk, which would stage renames.
 */
export function withNamesOf(content: Buffer, refreshed: Buffer): Buffer {
  const result = Buffer.from(content)
  const entriesOf = (index: Buffer) => readEntries(index, index.readUInt32BE(4)).entries
  const entries = entriesOf(result)
  const updated = entriesOf(refreshed)
  if (entries.every(({ name }, position) => name === updated[position]?.name)) return refreshed
  const found = new Map(updated.map((entry) => [entry.name.toLowerCase(), entry]))
  for (const entry of entries) {
    const other = found.get(entry.name.toLowerCase())
    if (!other || idOf(other) !== idOf(entry)) continue
    other.fields.copy(entry.fields, 0, 0, MODE_OFFSET)
    other.fields.copy(entry.fields, UID_OFFSET, UID_OFFSET, ID_OFFSET)
  }
  const body = result.subarray(0, -CHECKSUM_LENGTH)
  createHash('sha1').update(body).digest().copy(result, body.length)
  return result
}

/** Returns the `stagedVersion` of each path. Those of a conflict have the number of their side before the path. */
export function readStagedVersions(path: string): Map<string, string> {
  return new Map(
    readIndex(path).entries.map((entry) => {
      const name = toPath(entry)
      return [stageOf(entry) ? `${stageOf(entry)}:${name}` : name, stagedVersion(idOf(entry), modeOf(entry))]
    }),
  )
}

export const stagedVersion = (id: string, mode: number) => `${mode.toString(8)} ${id}`

/** Whether the index has a submodule, or another repository that was added like a file. */
export function hasSubmodules(path: string): boolean {
  return readIndex(path).entries.some((entry) => modeOf(entry) === SUBMODULE_MODE)
}

/** Whether git couldn't have written the file. Throws if it can't be read, for example because it is locked. */
export function isDamagedIndex(path: string): boolean {
  try {
    readIndex(path)
    return false
  } catch (error) {
    if (error instanceof DamagedIndexError) return true
    throw error
  }
}

class DamagedIndexError extends Error {
  override message = 'the index is damaged'
}

/** A repository into which nothing was staged or checked out yet has no index. */
function readIndex(path: string): { entries: Entry[] } {
  if (!existsSync(path)) return { entries: [] }
  if (!statSync(path).isFile()) throw new DamagedIndexError()
  const content = readFileSync(path)
  if (content.length < HEADER_LENGTH) throw new DamagedIndexError()
  return readEntries(content, content.readUInt32BE(4))
}

/** `written` is the time of the index file, in seconds. */
function editIndex(
  content: Buffer,
  changes: Map<string, StagedVersion>,
  written: number,
  findChanged: (paths: string[]) => string[],
): Buffer {
  const version = content.readUInt32BE(4)
  const { entries, end } = readEntries(content, version)
  // Git compares the content of files that may have changed in the same second as the index. The new index is younger,
  // so those that have changed need the mark for it: no size.
  const recent = entries.filter(({ fields }) => fields.readUInt32BE(MTIME_OFFSET) >= written)
  const changed = new Set(findChanged(recent.map(toPath)).map(toBytes))
  for (const { name, fields } of recent) if (changed.has(name)) fields.writeUInt32BE(0, SIZE_OFFSET)
  const added = [...changes].filter(([, staged]) => staged).map(([name]) => name)
  const addedNames = new Set(added)
  // A file replaces the folder of the same name, and a folder the file.
  const addedFolders = new Set(added.flatMap(foldersOf))
  const replaced = new Map<string, Entry>()
  const result = entries.filter((entry) => {
    const { name } = entry
    if (changes.has(name)) {
      replaced.set(name, entry)
      return false
    }
    return !addedFolders.has(name) && !foldersOf(name).some((folder) => addedNames.has(folder))
  })
  for (const [name, staged] of changes)
    if (staged) result.push({ name, fields: fieldsFor(name, staged, replaced.get(name)) })
  result.sort((a, b) => compare(a.name, b.name) || stageOf(a) - stageOf(b))

  const header = Buffer.from(content.subarray(0, HEADER_LENGTH))
  header.writeUInt32BE(result.length, 8)
  const invalidFolders = new Set(['', ...[...changes.keys()].flatMap(foldersOf)])
  const body = Buffer.concat([
    header,
    ...writeEntries(result, version),
    ...readExtensions(content, end).flatMap(({ name, data }) => {
      if (name === 'TREE') return writeExtension(name, invalidateTrees(data, invalidFolders))
      return KEPT_EXTENSIONS.includes(name) ? writeExtension(name, data) : []
    }),
  ])
  return Buffer.concat([body, createHash('sha1').update(body).digest()])
}

/** Without a size and timestamps, git compares the content with the file's. */
function fieldsFor(
  name: string,
  { id, mode }: NonNullable<StagedVersion>,
  replaced: Entry | undefined,
): Buffer {
  const isSameContent = replaced && stageOf(replaced) === 0 && idOf(replaced) === id
  const fields = isSameContent ? replaced.fields : Buffer.alloc(FIELDS_LENGTH)
  fields.writeUInt32BE(mode, MODE_OFFSET)
  fields.write(id, ID_OFFSET, 'hex')
  if (!isSameContent) fields.writeUInt16BE(Math.min(name.length, MAX_NAME_LENGTH_FLAG), FLAGS_OFFSET)
  return fields
}

function readEntries(content: Buffer, version: number): { entries: Entry[]; end: number } {
  const entries: Entry[] = []
  let at = HEADER_LENGTH
  let previous = ''
  let namesLength = 0
  for (let count = content.readUInt32BE(8); count > 0; count--) {
    const start = at
    if (start + FIELDS_LENGTH > content.length) throw new DamagedIndexError()
    const isExtended = (content.readUInt16BE(at + FLAGS_OFFSET) & EXTENDED_FLAG) !== 0
    at += FIELDS_LENGTH + (isExtended ? 2 : 0)
    const fields = content.subarray(start, at)
    let prefix = ''
    if (version === 4) {
      const removed = readVarint(content, at)
      prefix = previous.slice(0, previous.length - removed.value)
      at = removed.end
    }
    const nameEnd = content.indexOf(0, at)
    if (nameEnd === -1) throw new DamagedIndexError()
    const name = prefix + content.toString('latin1', at, nameEnd)
    at = version === 4 ? nameEnd + 1 : start + paddedLength(nameEnd - start)
    namesLength += name.length
    if (namesLength > MAX_NAMES_LENGTH) throw new DamagedIndexError()
    entries.push({ fields, name })
    previous = name
  }
  return { entries, end: at }
}

function writeEntries(entries: Entry[], version: number): Buffer[] {
  let previous = ''
  return entries.flatMap(({ fields, name }) => {
    if (version !== 4) {
      const length = fields.length + name.length
      return [fields, Buffer.from(name, 'latin1'), Buffer.alloc(paddedLength(length) - length)]
    }
    let shared = 0
    while (shared < name.length && name[shared] === previous[shared]) shared++
    const removed = writeVarint(previous.length - shared)
    previous = name
    return [fields, removed, Buffer.from(`${name.slice(shared)}\0`, 'latin1')]
  })
}

/** Entries end with one to eight zero bytes. */
const paddedLength = (length: number) => (length + 8) & ~7

function readVarint(content: Buffer, start: number): { value: number; end: number } {
  let end = start
  let byte = content[end++]!
  let value = byte & 0x7f
  while (byte & 0x80) {
    byte = content[end++]!
    value = ((value + 1) << 7) + (byte & 0x7f)
  }
  return { value, end }
}

function writeVarint(value: number): Buffer {
  const bytes = [value & 0x7f]
  for (let rest = value >> 7; rest > 0; rest >>= 7) bytes.unshift(0x80 | (--rest & 0x7f))
  return Buffer.from(bytes)
}

function readExtensions(content: Buffer, start: number): { name: string; data: Buffer }[] {
  const extensions: { name: string; data: Buffer }[] = []
  for (let at = start; at < content.length - CHECKSUM_LENGTH; ) {
    const dataStart = at + 8
    const dataEnd = dataStart + content.readUInt32BE(at + 4)
    extensions.push({
      name: content.toString('latin1', at, at + 4),
      data: content.subarray(dataStart, dataEnd),
    })
    at = dataEnd
  }
  return extensions
}

function writeExtension(name: string, data: Buffer): Buffer[] {
  const header = Buffer.from(`${name}\0\0\0\0`, 'latin1')
  header.writeUInt32BE(data.length, 4)
  return [header, data]
}

/** The extension has the ids of the folders' trees, each folder followed by its subfolders. */
function invalidateTrees(data: Buffer, invalidFolders: Set<string>): Buffer {
  const parts: Buffer[] = []
  let at = 0
  function copyFolder(parent: string) {
    const nameEnd = data.indexOf(0, at)
    const lineEnd = data.indexOf('\n', nameEnd)
    if (nameEnd === -1 || lineEnd === -1) throw new DamagedIndexError()
    const name = data.toString('latin1', at, nameEnd)
    const folder = parent ? `${parent}/${name}` : name
    const [entryCount, folderCount] = data
      .toString('latin1', nameEnd + 1, lineEnd)
      .split(' ')
      .map(Number)
    const end = lineEnd + 1 + (entryCount! >= 0 ? ID_LENGTH : 0)
    parts.push(
      invalidFolders.has(folder)
        ? Buffer.from(`${name}\0-1 ${folderCount}\n`, 'latin1')
        : data.subarray(at, end),
    )
    at = end
    for (let count = folderCount!; count > 0; count--) copyFolder(folder)
  }
  if (data.length > 0) copyFolder('')
  return Buffer.concat(parts)
}

function foldersOf(name: string): string[] {
  const folders: string[] = []
  for (let at = name.indexOf('/'); at >= 0; at = name.indexOf('/', at + 1)) folders.push(name.slice(0, at))
  return folders
}

const toBytes = (name: string) => Buffer.from(name).toString('latin1')
const toPath = ({ name }: Entry) => Buffer.from(name, 'latin1').toString()
const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)
const modeOf = ({ fields }: Entry) => fields.readUInt32BE(MODE_OFFSET)
const idOf = ({ fields }: Entry) => fields.toString('hex', ID_OFFSET, FLAGS_OFFSET)
const stageOf = ({ fields }: Entry) => (fields.readUInt16BE(FLAGS_OFFSET) >> 12) & 3
