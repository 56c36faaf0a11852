/**
 * Returns a function that finds the end of the X++ block comment opened at an offset of `text`: the offset after
 * its closing delimiter, or -1 when there is none.
 *
 * Block comments nest. A comment whose nested openers are never all closed ends at its first closing delimiter
 * instead, because its inner opener is plain text, such as a file pattern.
 */
export function createBlockCommentScanner(text: string): (start: number) => number {
  // Remembering failed scans keeps a text full of unclosed comments from taking quadratic time.
  let unbalanced: Set<number> | undefined
  let hasCloser = true

  function nestedEnd(start: number): number {
    const delimiters = /\/\*|\*\//g
    delimiters.lastIndex = start
    const openers: number[] = []
    for (let match = delimiters.exec(text); match; match = delimiters.exec(text)) {
      if (match[0] === '/*') openers.push(match.index)
      else openers.pop()
      if (openers.length === 0) return delimiters.lastIndex
    }
    unbalanced = new Set(openers)
    return -1
  }

  return (start) => {
    const firstCloser = hasCloser ? text.indexOf('*/', start + 2) : -1
    hasCloser = firstCloser >= 0
    if (!hasCloser) return -1
    const hasInnerOpener = text.lastIndexOf('/*', firstCloser) > start
    if (!hasInnerOpener || unbalanced?.has(start)) return firstCloser + 2
    return Math.max(firstCloser + 2, nestedEnd(start))
  }
}
