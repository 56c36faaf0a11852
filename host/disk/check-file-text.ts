import { basename } from 'node:path'
import { checkXmlCharacters } from '@tarn-forge/xml-metadata/xml-characters'

/**
 * Throws if the text has a character with which the file could not be read again. Everything that writes the user's
 * text files calls this: such characters come from the clipboard, from a chat's model or from other files.
 */
export function checkFileText(path: string, text: string): void {
  const nulAt = text.indexOf('\0')
  if (/\.xml$/i.test(path)) checkXmlCharacters(text)
  else if (nulAt >= 0) {
    const line = text.slice(0, nulAt).split('\n').length
    throw new Error(
      `line ${line} has a NUL character, with which ${basename(path)} could not be opened again; remove it`,
    )
  }
}
