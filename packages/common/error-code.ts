/** Returns the error's `code`, such as "ENOENT", or "" if it has none. */
export function errorCode(error: unknown): string {
  return error instanceof Error && 'code' in error ? String(error.code) : ''
}
