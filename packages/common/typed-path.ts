/** Removes the quotes that the Windows command "Copy as path" puts around a path. */
export function unquoted(path: string): string {
  return /^\s*"(.*)"\s*$/.exec(path)?.[1] ?? path
}

/** Returns the path in an environment variable, without quotes and the space that "set NAME=path && …" leaves. */
export function pathFromEnvValue(value: string | undefined): string {
  return unquoted(value ?? '').trim()
}

/** False for a relative path. One that a user typed would be resolved against the folder of the program itself. */
export function isWholePath(path: string): boolean {
  return /^\s*(?:[a-z]:)?[\\/]/i.test(unquoted(path))
}

/** What to answer to a relative path. */
export const needsWholePath = (path: string) =>
  `“${path.trim()}” isn't a whole path — type it from the drive or the root`
