import { constants, open } from 'node:fs/promises'
import { pipeline } from 'node:stream'
import { setImmediate } from 'node:timers/promises'
import { crc32, createInflateRaw, inflateRawSync } from 'node:zlib'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { type Entry, fromRandomAccessReaderPromise, getFileNameLowLevel, type ZipFile } from 'yauzl'
import { BLOCK_BYTES, BufferedReader } from './buffered-reader'

export interface ZipEntry {
  /** With "/" as separator, otherwise as stored: it may be absolute or contain "..". */
  name: string
  kind: 'file' | 'folder' | 'link'
  /** Uncompressed, in bytes. */
  size: number
  /** Streams the content, and throws at the end if its size or CRC-32 is wrong. */
  chunks(): AsyncGenerator<Buffer>
}

const STORED = 0
/** Thousands of small entries can come from one cached block, without any I/O that would let other work run. */
const ENTRIES_PER_TURN = 64

/** Lists the entries of a zip or Zip64 archive one by one. Their content can be read until the iteration ends. */
export async function* readZip(path: string): AsyncGenerator<ZipEntry> {
  const file = await open(path)
  try {
    const reader = new BufferedReader(file)
    // With `decodeStrings`, yauzl would reject unsafe names itself, before the caller can report them.
    const options = { lazyEntries: true, autoClose: false, decodeStrings: false }
    const zip = await fromRandomAccessReaderPromise(reader, (await file.stat()).size, options)
    let count = 0
    for await (const entry of zip.eachEntry()) {
      if (++count % ENTRIES_PER_TURN === 0) await setImmediate()
      const name = getFileNameLowLevel(
        entry.generalPurposeBitFlag,
        entry.fileNameRaw,
        entry.extraFields,
        false,
      )
      const chunks = () => verified(name, entry, decode(zip, reader, entry))
      yield { name, kind: kindOf(name, entry), size: entry.uncompressedSize, chunks }
    }
  } finally {
    await file.close()
  }
}

function kindOf(name: string, { externalFileAttributes }: Entry): ZipEntry['kind'] {
  const unixMode = externalFileAttributes >>> 16
  if ((unixMode & constants.S_IFMT) === constants.S_IFLNK) return 'link'
  return name.endsWith('/') ? 'folder' : 'file'
}

async function* verified(name: string, entry: Entry, chunks: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  let checksum = 0
  let size = 0
  try {
    for await (const chunk of chunks) {
      size += chunk.length
      if (size > entry.uncompressedSize) break
      checksum = crc32(chunk, checksum)
      yield chunk
    }
    if (size !== entry.uncompressedSize) throw new Error('size mismatch')
    if (checksum !== entry.crc32) throw new Error('CRC-32 mismatch')
  } catch (error) {
    throw new Error(`cannot read archive entry ${name}: ${messageOf(error)}`, { cause: error })
  }
}

async function* decode(zip: ZipFile, reader: BufferedReader, entry: Entry): AsyncGenerator<Buffer> {
  if (entry.isEncrypted()) throw new Error('it is encrypted')
  const { compressionMethod, compressedSize, uncompressedSize } = entry
  if (!entry.canDecodeFileData()) throw new Error(`unsupported compression method ${compressionMethod}`)
  if (compressedSize === 0) return
  const { fileDataStart } = await zip.readLocalFileHeaderPromise(entry, { minimal: true })

  async function* blocks() {
    for (let offset = 0; offset < compressedSize; offset += BLOCK_BYTES)
      yield reader.bytesAt(fileDataStart + offset, Math.min(BLOCK_BYTES, compressedSize - offset))
  }

  if (compressionMethod === STORED) yield* blocks()
  else if (Math.max(compressedSize, uncompressedSize) <= BLOCK_BYTES) {
    // Inflating a small entry takes less time than setting up a stream.
    const compressed = await reader.bytesAt(fileDataStart, compressedSize)
    yield inflateRawSync(compressed, { maxOutputLength: BLOCK_BYTES })
  } else {
    yield* pipeline(blocks(), createInflateRaw({ chunkSize: BLOCK_BYTES }), () => {
      // A failure also destroys the returned stream, so the iteration throws it.
    })
  }
}
