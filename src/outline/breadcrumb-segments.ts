/** For an element's file: package, model, type and element. For any other file: its name and two folders. */
export function breadcrumbSegments({ scheme, path }: { scheme: string; path: string }): string[] {
  const parts = path.split('/').filter(Boolean)
  if (scheme !== 'file') return parts.slice(-1)
  const element = /^(.+)\.xml$/i.exec(parts.at(-1) ?? '')?.[1]
  return element && parts.length >= 4 ? [...parts.slice(-4, -1), element] : parts.slice(-3)
}
