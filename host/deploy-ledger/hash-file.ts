import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'

/** Returns the file's SHA-256 digest in hexadecimal, or null if it can't be read. */
export async function hashFileSha256(path: string): Promise<string | null> {
  const hash = createHash('sha256')
  try {
    for await (const chunk of createReadStream(path)) hash.update(chunk)
  } catch {
    return null
  }
  return hash.digest('hex')
}
