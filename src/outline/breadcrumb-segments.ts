import { locationOutside, pathParts } from '../editor/uri-label'

/**
 * For an element's file: package, model, type and element. For any other file: its name and two folders. For a file in
 * none of the open folders, they follow the outer folders that show where it is.
 */
export function breadcrumbSegments(
  { scheme, authority, path }: { scheme: string; authority: string; path: string },
  openFolders: readonly string[],
): string[] {
  const folders = pathParts(`${authority}/${path}`)
  const file = folders.pop()
  if (!file) return []
  if (scheme !== 'file') return [file]
  const element = folders.length >= 3 ? /^(.+)\.xml$/i.exec(file)?.[1] : undefined
  const innermost = element ? 3 : 2
  return [...(locationOutside(folders, openFolders, innermost) ?? folders.slice(-innermost)), element ?? file]
}
