import { existsSync, readFileSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'

export interface GitMergeInfo {
  merging: boolean
  /** The ids of the commits that are being merged. */
  heads: string[]
  /** As the merge message lists them; staging a path doesn't remove it. */
  conflicts: string[]
}

/** Reads git's own files, so it also works when the repository can't be opened. */
export function mergeState(top: string): GitMergeInfo {
  const gitDir = resolveGitdir(top)
  if (!existsSync(join(gitDir, 'MERGE_HEAD'))) return { merging: false, heads: [], conflicts: [] }
  const heads = readGitFile(gitDir, 'MERGE_HEAD').split(/\s+/)
  return { merging: true, heads, conflicts: parseConflicts(readGitFile(gitDir, 'MERGE_MSG')) }
}

/** Returns the trimmed text of one of git's optional files, or "" if it can't be read. */
export function readGitFile(folder: string, name: string): string {
  try {
    return readFileSync(join(folder, name), 'utf8').trim()
  } catch {
    return ''
  }
}

/** In a linked work tree or a submodule, `.git` is a file that names the git directory. */
export function resolveGitdir(top: string): string {
  const isFile = statSync(join(top, '.git'), { throwIfNoEntry: false })?.isFile()
  return gitdirNamedBy(isFile ? readGitFile(top, '.git') : '', top)
}

/** Takes the text of `.git`, or "" if it is a folder. */
export function gitdirNamedBy(text: string, top: string): string {
  return resolve(top, /^gitdir:(.*)$/m.exec(text)?.[1]?.trim() ?? '.git')
}

function parseConflicts(message: string): string[] {
  const conflicts: string[] = []
  let inSection = false
  for (const line of message.split(/\r?\n/)) {
    const path = /^#\s+(\S.*)/.exec(line)?.[1]
    if (/^#\s*Conflicts:/.test(line)) inSection = true
    else if (inSection && path) conflicts.push(path.trim())
    else if (line.trim() !== '') inSection = false
  }
  return conflicts
}
