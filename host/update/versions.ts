/** Returns the leading number of each dotted part: "v2.1.3-beta" is [2, 1, 3]. */
export function parseVersion(version: string): number[] {
  const parts = version.trim().replace(/^v/i, '').split('.')
  return parts.map((part) => Number(/^\d+/.exec(part)?.[0] ?? 0))
}

/** Returns -1, 0 or 1. A missing part counts as 0, and suffixes such as "-beta" are ignored. */
export function compareVersions(a: string, b: string): number {
  const [left, right] = [parseVersion(a), parseVersion(b)]
  for (let index = 0; index < Math.max(left.length, right.length); index++) {
    const difference = (left[index] ?? 0) - (right[index] ?? 0)
    if (difference !== 0) return Math.sign(difference)
  }
  return 0
}
