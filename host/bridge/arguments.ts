// Checks for the arguments of requests, which arrive from the page as `unknown`. Type guards for unknown values of any
// origin are in `@tarn-forge/common/type-guards`.

/** Returns the value if it is a string; otherwise throws an error with this message, which fails the request. */
export function requireString(value: unknown, message: string): string {
  if (typeof value !== 'string') throw new Error(message)
  return value
}

/** Returns a non-negative number rounded down, and undefined for anything else. */
export function optionalCount(value: unknown): number | undefined {
  return typeof value === 'number' && value >= 0 ? Math.floor(value) : undefined
}
