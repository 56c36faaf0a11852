/**
 * Path checks that work on whole segments instead of raw text, so both separators are accepted.
 */
const DESIGNABLE_FOLDERS = ['AxTable', 'AxEnum', 'AxEdt', 'AxForm', 'AxFormExtension']
const DESIGNABLE_FILE_NAME = /^Ax(FormExtension|Form|Table|Enum|Edt)_.+\.xml$/i

export function isDesignablePath(relPath: string): boolean {
  const segments = relPath.split(/[/\\]/)
  const fileName = segments.at(-1)!
  if (!/\.xml$/i.test(fileName)) return false
  // A file qualifies by a folder name in its exact case, or by its own name in any case with text
  // after the underscore.
  return (
    segments.some((segment) => DESIGNABLE_FOLDERS.includes(segment)) || DESIGNABLE_FILE_NAME.test(fileName)
  )
}

/** Returns undefined for a path outside the root. Case and the kind of separator are ignored. */
export function relativeToRoot(root: string, path: string): string | undefined {
  const rootSegments = segmentsOf(root.toLowerCase())
  const segments = segmentsOf(path)
  // `every` is true for an empty list, so without the length check an empty root would contain
  // every path.
  const isInside =
    rootSegments.length > 0 &&
    rootSegments.every((segment, index) => segment === segments[index]?.toLowerCase())
  return isInside ? segments.slice(rootSegments.length).join('/') : undefined
}

/**
 * Dropping empty segments makes `C:\Aot\` count as two, so a trailing separator doesn't matter.
 */
const segmentsOf = (path: string) => path.split(/[/\\]/).filter(Boolean)
