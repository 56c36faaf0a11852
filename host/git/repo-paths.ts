import { posix, sep, win32 } from 'node:path'
import { isStringArray } from '@tarn-forge/common/type-guards'

/** Returns the paths as git spells them. Throws if one is not below the top folder, or is inside `.git`. */
export function checkRepoPaths(paths: unknown): string[] {
  if (!isStringArray(paths)) throw new Error('paths must be a list of strings')
  return paths.map((path) => {
    const normalized = posix.normalize(path.replaceAll(sep, '/')).replace(/\/$/, '')
    const isAbsolute = win32.isAbsolute(path) || (sep === '\\' && path.includes(':'))
    // Windows ignores case, and dots and spaces at the end of a name. It may also know `.git` by a short name.
    const hasBadSegment = path.split(/[\\/]/).some((name) => /^(\.\.|(\.git|git~\d+)[. ]*)$/i.test(name))
    if (normalized === '.' || isAbsolute || hasBadSegment)
      throw new Error(`'${path}' is not a path inside the repository's working tree`)
    return normalized
  })
}
