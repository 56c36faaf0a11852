import { ENTITIES } from '../../object-tree'

const MAX_NAME_LENGTH = 11
const MAX_CODE_POINT = 0x10ffff
const AMPERSAND = 0x26
/** Limits the number of arguments in one call. */
const CHUNK_LENGTH = 8192
const NAMED_REFERENCES = Array.from(ENTITIES, ([name, value]) => ({ name: `${name};`, value }))

/** Decodes entity and character references. Line breaks, and an "&" that starts no reference, stay as they are. */
export function decodeEntities(escaped: string): string {
  if (!escaped.includes('&')) return escaped
  return escaped.replace(/&[^&;]*;/g, (reference) => referencedCharacter(reference, 1) ?? reference)
}

/** `map[i]` is the offset in `escaped` of the decoded code unit `i`; a last entry holds the length of `escaped`. */
export function decodeWithMap(escaped: string): { text: string; map: Uint32Array } {
  const map = new Uint32Array(escaped.length + 1)
  // A definition has hundreds of thousands of references; concatenating that many strings is much slower.
  const units = new Uint16Array(escaped.length)
  let length = 0
  for (let at = 0; at < escaped.length; at++) {
    const code = escaped.charCodeAt(at)
    const character = code === AMPERSAND ? referencedCharacter(escaped, at + 1) : undefined
    if (character === undefined) {
      map[length] = at
      units[length++] = code
      continue
    }
    for (let unit = 0; unit < character.length; unit++) {
      map[length] = at
      units[length++] = character.charCodeAt(unit)
    }
    while (escaped[at] !== ';') at++
  }
  map[length] = escaped.length
  return { text: toText(units.subarray(0, length)), map: map.subarray(0, length + 1) }
}

function toText(units: Uint16Array): string {
  const chunks: string[] = []
  for (let at = 0; at < units.length; at += CHUNK_LENGTH) {
    chunks.push(Reflect.apply(String.fromCharCode, null, units.subarray(at, at + CHUNK_LENGTH)))
  }
  return chunks.join('')
}

function referencedCharacter(text: string, nameStart: number): string | undefined {
  if (text[nameStart] !== '#') {
    for (const { name, value } of NAMED_REFERENCES) {
      if (name.charCodeAt(0) === text.charCodeAt(nameStart) && text.startsWith(name, nameStart)) return value
    }
    return undefined
  }
  const match = /^#(?:x([\da-f]+)|(\d+))[^;]*;/i.exec(text.slice(nameStart, nameStart + MAX_NAME_LENGTH + 1))
  if (!match) return undefined
  const code = match[1] ? Number.parseInt(match[1], 16) : Number(match[2])
  return code <= MAX_CODE_POINT ? String.fromCodePoint(code) : undefined
}
