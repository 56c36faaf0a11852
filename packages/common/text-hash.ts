const CR = 13
const LF = 10

/**
 * Returns a short, non-cryptographic hash for comparing two texts without keeping both. All kinds of line
 * ending hash alike, because the editor normalizes them when it opens a file.
 */
export function textHash(text: string): string {
  let first = 0
  let second = 0
  for (let at = 0; at < text.length; at++) {
    let code = text.charCodeAt(at)
    if (code === CR) {
      if (text.charCodeAt(at + 1) === LF) continue
      code = LF
    }
    first = (Math.imul(first, 31) + code) | 0
    second = (Math.imul(second, 0x9e3779b1) + code) | 0
  }
  return `${(first >>> 0).toString(36)}-${(second >>> 0).toString(36)}`
}
