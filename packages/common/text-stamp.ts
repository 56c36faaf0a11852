const CR = 13
const LF = 10

/**
 * A short mark by which two texts can be told apart without keeping both. Line ends count as equal,
 * since an editor makes them uniform when it opens a file.
 */
export function textStamp(text: string): string {
  let first = 0x811c9dc5
  let second = 0x41c6ce57
  for (let at = 0; at < text.length; at++) {
    let code = text.charCodeAt(at)
    if (code === CR) {
      if (text.charCodeAt(at + 1) === LF) continue
      code = LF
    }
    first = Math.imul(first ^ code, 0x01000193)
    second = Math.imul(second ^ code, 0x9e3779b1)
    second ^= second >>> 15
  }
  return `${(first >>> 0).toString(36)}-${(second >>> 0).toString(36)}`
}
