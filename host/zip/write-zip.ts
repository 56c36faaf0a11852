import { createReadStream, createWriteStream } from 'node:fs'
import { rename, stat } from 'node:fs/promises'
import { Readable } from 'node:stream'
import { finished, pipeline } from 'node:stream/promises'
import { ZipFile } from 'yazl'
import { retryRename } from '../disk/retry-if-locked'
import { temporaryFileBeside } from '../disk/temporary-file'
import { BLOCK_BYTES } from './buffered-reader'

/** Names use "/" as separator. */
export type NewZipEntry =
  | { kind: 'folder'; name: string }
  | {
      kind?: 'file'
      name: string
      size: number
      chunks(): AsyncIterable<Buffer> | Iterable<Buffer>
      /** Defaults to now. */
      mtime?: Date
      /** False for content that is compressed already. */
      compress?: boolean
    }

export const COMPRESSION_LEVEL = 6

/**
 * Streams the entries into an archive, one at a time, and returns their number. An existing file is replaced only
 * once the new one is complete; a failure or an aborted signal leaves nothing behind.
 */
export async function writeZip(
  path: string,
  entries: AsyncIterable<NewZipEntry> | Iterable<NewZipEntry>,
  signal?: AbortSignal,
): Promise<number> {
  signal?.throwIfAborted()
  const temporary = temporaryFileBeside(path)
  const file = createWriteStream(temporary.path, { flags: 'wx', flush: true, highWaterMark: BLOCK_BYTES })
  const closed = new Promise<void>((resolve) => file.once('close', resolve))
  const zip = new ZipFile()
  const failure = new AbortController()
  const fail = (error: unknown) => failure.abort(error)
  zip.on('error', fail)
  const cancel = () => fail(signal?.reason)
  signal?.addEventListener('abort', cancel)
  const written = pipeline(zip.outputStream, file, { signal: failure.signal }).catch(fail)

  let count = 0
  try {
    for await (const entry of entries) {
      await addEntry(zip, entry, failure.signal)
      count++
    }
    zip.end()
  } catch (error) {
    fail(error)
  }
  try {
    await Promise.all([written, closed])
    failure.signal.throwIfAborted()
    await retryRename(temporary.path, () => rename(temporary.path, path), { isNew: true })
    return count
  } catch (error) {
    throw temporary.explain(error)
  } finally {
    signal?.removeEventListener('abort', cancel)
    temporary.dispose()
  }
}

export async function zipEntryFromFile(path: string, name: string) {
  const { size, mtime } = await stat(path)
  return { name, size, mtime, chunks: () => createReadStream(path, { highWaterMark: BLOCK_BYTES }) }
}

/** Resolves when the entry's content has been read to its end. */
async function addEntry(zip: ZipFile, entry: NewZipEntry, signal: AbortSignal) {
  if (entry.kind === 'folder') return zip.addEmptyDirectory(entry.name)
  const { name, size, mtime, compress = true } = entry
  const content = Readable.from(entry.chunks(), { objectMode: false, highWaterMark: BLOCK_BYTES })
  try {
    zip.addReadStream(content, name, { size, mtime, compressionLevel: compress ? COMPRESSION_LEVEL : 0 })
    await finished(content, { signal })
  } finally {
    content.destroy()
  }
}
