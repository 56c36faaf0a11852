/** Removes the quotes that the Windows command "Copy as path" puts around a path. */
export function unquoted(path: string): string {
  return /^\s*"(.*)"\s*$/.exec(path)?.[1] ?? path
}

/** Returns the path in an environment variable, without quotes and the space that "set NAME=path && …" leaves. */
export function pathFromEnvValue(value: string | undefined): string {
  return unquoted(value ?? '').trim()
}
