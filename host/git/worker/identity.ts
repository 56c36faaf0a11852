import type { Repository } from 'es-git'
import { resolveGitExe, runGitQuery } from '../../git-remote/git-process'
import type { GitAuthor } from '../git-protocol'
import { workTreePath } from './repository'

export interface Identity {
  name: string
  email: string
}

/** For commits where neither the settings nor git's configuration have an identity. */
const DEFAULT_AUTHOR: Identity = { name: 'Tarnforge', email: 'tarnforge@localhost' }
const QUERY_TIMEOUT_MS = 15_000

/** Returns author and committer of a commit: the settings come first, then what git in the terminal would use. */
export async function readIdentities(
  repo: Repository,
  { name, email }: GitAuthor,
): Promise<{ author: Identity; committer: Identity }> {
  const [author, committer] = await Promise.all(
    ['GIT_AUTHOR_IDENT', 'GIT_COMMITTER_IDENT'].map(async (variable) => {
      const configured = name && email ? {} : await readConfigured(repo, variable)
      return {
        name: name || configured.name || DEFAULT_AUTHOR.name,
        email: email || configured.email || DEFAULT_AUTHOR.email,
      }
    }),
  )
  return { author: author!, committer: committer! }
}

/** Asks git, if it is installed: only git knows all sources, such as environment variables and conditional includes. */
async function readConfigured(repo: Repository, variable: string): Promise<GitAuthor> {
  const config = repo.config()
  const gitExe = resolveGitExe()
  if (!gitExe)
    return {
      name: config.findString('user.name')?.trim(),
      email: config.findString('user.email')?.trim(),
    }
  const query = async (...args: string[]) => {
    const folder = workTreePath(repo, '.')
    const { code, stdout } = await runGitQuery(gitExe, ['-C', folder, ...args], QUERY_TIMEOUT_MS)
    return code === 0 ? stdout.trim() : ''
  }
  // Without this setting, git would guess what is missing.
  const identity = await query('-c', 'user.useConfigOnly=true', 'var', variable)
  const [, name, email] = /^(.*) <(.*)> \d+ [+-]\d+$/.exec(identity) ?? []
  if (name && email) return { name, email }
  return { name: await query('config', 'user.name'), email: await query('config', 'user.email') }
}
