const CR = 13
const LF = 10

/**
 * A short mark by which two texts can be told apart without keeping both. Line ends count as equal,
 * since an editor makes them uniform when it opens a file.
 */
export function textStamp(text: string): string {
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
