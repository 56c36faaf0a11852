import type { FileHandle } from 'node:fs/promises'
import { RandomAccessReader } from 'yauzl'

export const BLOCK_BYTES = 256 * 1024

/** Reading alternates between an archive's directory and its data, so each needs a block. */
const CACHED_BLOCKS = 2

/** Reads an archive in blocks. Unbuffered, each small entry would cost four round trips to the thread pool. */
export class BufferedReader extends RandomAccessReader {
  /** Most recently used first. */
  #blocks: { start: number; bytes: Buffer }[] = []
  readonly #file: FileHandle

  constructor(file: FileHandle) {
    super()
    this.#file = file
  }

  /** The result shares memory with the cache and must not be changed. */
  async bytesAt(position: number, length: number): Promise<Buffer> {
    const block =
      this.#blocks.find(
        ({ start, bytes }) => start <= position && position + length <= start + bytes.length,
      ) ?? (await this.#readBlock(position, length))
    this.#blocks = [block, ...this.#blocks.filter((other) => other !== block)].slice(0, CACHED_BLOCKS)
    return block.bytes.subarray(position - block.start, position - block.start + length)
  }

  override read(
    buffer: Buffer,
    offset: number,
    length: number,
    position: number,
    callback: (error: Error | null) => void,
  ): void {
    this.bytesAt(position, length)
      .then((bytes) => {
        bytes.copy(buffer, offset)
        callback(null)
      })
      .catch(callback)
  }

  async #readBlock(start: number, minLength: number) {
    const buffer = Buffer.allocUnsafe(Math.max(minLength, BLOCK_BYTES))
    const { bytesRead } = await this.#file.read(buffer, 0, buffer.length, start)
    if (bytesRead < minLength) throw new Error('unexpected end of the archive')
    return { start, bytes: buffer.subarray(0, bytesRead) }
  }
}
