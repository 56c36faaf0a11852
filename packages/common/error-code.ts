/** The system's name for what went wrong, "ENOENT" for example; "" for an error that has none. */
export function errorCode(error: unknown): string {
  return error instanceof Error && 'code' in error ? String(error.code) : ''
}
