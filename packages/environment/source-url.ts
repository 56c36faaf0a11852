/** Returns why metadata can't be downloaded from this source, or null if it is an https URL. */
export function sourceUrlRefusal(source: string): string | null {
  if (URL.canParse(source) && new URL(source).protocol === 'https:') return null
  return `metadata source must be an https URL, got "${withoutUrlSecrets(source) || '(empty)'}"`
}

/** Removes user name, password, query and fragment, which may hold an access signature. Takes malformed URLs too. */
export function withoutUrlSecrets(url: string): string {
  return url.replace(/[?#].*/s, '').replace(/^([^/@]*\/\/)?[^/]*@/, '$1')
}
