/** Removes the quotes that the Windows command "Copy as path" puts around a path. */
export function unquoted(path: string): string {
  return /^\s*"(.*)"\s*$/.exec(path)?.[1] ?? path
}

/** Returns the path in an environment variable, without quotes and the space that "set NAME=path && …" leaves. */
export function pathFromEnvValue(value: string | undefined): string {
  return unquoted(value ?? '').trim()
}

/**
 * False for a path that depends on the current folder or drive. One that a user typed would be resolved against those
 * of the program itself.
 */
export function isWholePath(path: string): boolean {
  return /^(?:[a-z]:[\\/]|\\\\|\/)/i.test(path)
}

/** The message that refuses a relative path. */
export const needsWholePath = (path: string) =>
  `“${path.trim()}” isn't a whole path — type it from the drive or the root`
