/** Parses untrusted JSON. Returns undefined for null and for invalid JSON. */
export function parseJson(text: string | null): unknown {
  try {
    return text === null || isNestedTooDeeply(text) ? undefined : JSON.parse(text)
  } catch {
    return undefined
  }
}

const MAX_DEPTH = 10_000

const QUOTE = 34
const BACKSLASH = 92

/** `JSON.parse` blocks the thread for most of a second over a million open brackets. No real text has thousands. */
export function isNestedTooDeeply(text: string): boolean {
  if (text.length < 10 * MAX_DEPTH) return false
  let depth = 0
  let inString = false
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    if (code === QUOTE) inString = !inString
    else if (inString) at += Number(code === BACKSLASH)
    // The codes of "[" and "{", and of "]" and "}", differ only in this bit.
    else if ((code | 32) === 123 && ++depth > MAX_DEPTH) return true
    else if ((code | 32) === 125) depth--
  }
  return false
}
