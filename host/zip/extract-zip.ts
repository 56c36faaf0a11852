import { writeFile as writeFileWithCallback } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { promisify } from 'node:util'
import { isInside } from '../disk/inside'
import { readZip, type ZipEntry } from './read-zip'

/** Files up to this size are held in memory and written in the background; larger ones are streamed. */
const SMALL_FILE_BYTES = 256 * 1024
/** Enough to keep the thread pool busy, and few enough that other file operations don't wait long. */
const MAX_PENDING_WRITES = 16

/** The callback form creates no `FileHandle`, which makes it much cheaper for many small files. */
const writeSmallFile = promisify(writeFileWithCallback)

/**
 * Unpacks an archive into a folder and returns the number of its entries. Links are skipped. After a failure no
 * write is still running, and the caller removes what was unpacked.
 */
export async function extractZip(zipPath: string, folder: string, signal?: AbortSignal): Promise<number> {
  const createdFolders = new Set<string>()
  const writes = createWriteQueue()
  let count = 0

  async function createFolder(path: string) {
    if (createdFolders.has(path)) return
    await mkdir(path, { recursive: true })
    createdFolders.add(path)
  }

  await createFolder(folder)
  try {
    for await (const entry of readZip(zipPath)) {
      signal?.throwIfAborted()
      count++
      const target = targetOf(entry, folder)
      if (entry.kind === 'link') continue
      await createFolder(entry.kind === 'folder' ? target : dirname(target))
      if (entry.kind === 'folder') continue
      await writes.waitForTurn(target)
      if (entry.size > SMALL_FILE_BYTES) await writeFile(target, entry.chunks())
      else writes.start(target, await contentOf(entry))
    }
  } finally {
    await writes.finish()
  }
  return count
}

function targetOf({ name, kind }: ZipEntry, folder: string): string {
  const target = resolve(folder, name)
  // A drive letter is refused on every platform, although only Windows would follow it.
  const isAbsolute = /^(\/|[a-z]:)/i.test(name)
  if (isAbsolute || !isInside(folder, target, kind === 'folder'))
    throw new Error(`archive entry leaves the target folder: ${name}`)
  return target
}

async function contentOf(entry: ZipEntry): Promise<Buffer> {
  const chunks: Buffer[] = []
  for await (const chunk of entry.chunks()) chunks.push(chunk)
  return chunks.length === 1 ? chunks[0]! : Buffer.concat(chunks)
}

/** Runs a limited number of writes at once, and never two to the same file. A failure is thrown by the next wait. */
function createWriteQueue() {
  /** By lower-case path, oldest first. */
  const pending = new Map<string, Promise<unknown>>()
  const errors: unknown[] = []

  return {
    async waitForTurn(path: string) {
      if (pending.size >= MAX_PENDING_WRITES) await pending.values().next().value
      await pending.get(path.toLowerCase())
      if (errors.length > 0) throw errors[0]
    },
    start(path: string, content: Buffer) {
      const key = path.toLowerCase()
      const write = writeSmallFile(path, content)
        .catch((error) => errors.push(error))
        .then(() => pending.delete(key))
      pending.set(key, write)
    },
    async finish() {
      await Promise.all(pending.values())
      if (errors.length > 0) throw errors[0]
    },
  }
}
