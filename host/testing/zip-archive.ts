import { buffer } from 'node:stream/consumers'
import { type Options, ZipFile } from 'yazl'

/** Returns a zip archive of these files (name to content). The options apply to every entry. */
export async function zipArchive(
  files: Record<string, string | Buffer>,
  options: Partial<Options> = {},
): Promise<Buffer> {
  const zip = new ZipFile()
  for (const [name, content] of Object.entries(files)) zip.addBuffer(Buffer.from(content), name, options)
  zip.end({ forceZip64Format: options.forceZip64Format ?? false, comment: '' })
  return buffer(zip.outputStream)
}

/** Replaces text of the same length in an archive, to get the names and damage that a zip writer refuses to produce. */
export function tampered(archive: Buffer, text: string, replacement: string): Buffer {
  return Buffer.from(archive.toString('latin1').replaceAll(text, replacement), 'latin1')
}
