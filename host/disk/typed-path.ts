/** "Copy as path" of Windows puts the path in quotes. */
export function unquoted(path: string): string {
  return /^\s*"(.*)"\s*$/.exec(path)?.[1] ?? path
}

/** The path that an environment variable names. The command prompt keeps the blank in "set NAME=path && …". */
export function pathFromEnvValue(value: string | undefined): string {
  return unquoted(value ?? '').trim()
}
