import { terminalAdvice } from '../git/error-text'
import { redactUrls } from './git-output'

export interface GitSetting {
  /** The section and the variable in lower case; what is between them as it was written. */
  key: string
  value: string
  /** Whether it comes from the repository, which the user may have received, and not from the user's settings. */
  isOwn: boolean
  /** The file that has it, after "file:". */
  origin: string
}

export const LIST_SETTINGS = ['config', '--null', '--show-scope', '--show-origin', '--list']

/** Programs that git or Git LFS runs when it contacts a server, or afterwards. They can't be switched off one by one. */
const PROGRAM = /^(core\.alternaterefscommand|gc\.recentobjectshook|lfs\.customtransfer\..*\.(path|args))$/is
/** Git overwrites the cookie file, which can be any file of the user, with the server's cookies if it is to save them. */
const COOKIES = /^http\.(.*\.)?(savecookies|cookiefile)$/s
/** What sends the requests for a server to another one. */
const PROXY = /^(http\.(.*\.)?(proxy|curloptresolve)|remote\..*\.proxy)$/s
/** What lets that other server present a certificate of its own. */
const CERTIFICATE_CHECK = /^http\.(.*\.)?(sslverify|sslcainfo|sslcapath)$/s
const TRUE = /^(true|yes|on|0*[1-9]\d*)$/i
const FALSE = /^(false|no|off|0*)$/i

/** Parses the output of `LIST_SETTINGS`. */
export function parseSettings(output: string): GitSetting[] {
  const fields = output.split('\0')
  const settings: GitSetting[] = []
  for (let at = 0; at + 2 < fields.length; at += 3) {
    const [scope, origin, setting] = fields.slice(at, at + 3) as [string, string, string]
    const [key = '', ...lines] = setting.split('\n')
    // A variable without "=" is true.
    const value = lines.length > 0 ? lines.join('\n') : 'true'
    settings.push({ key, value, isOwn: ['local', 'worktree'].includes(scope), origin })
  }
  return settings
}

/**
 * Returns why the system's git must not contact a server for the repository in the folder, or null. One of the settings
 * for proxies and certificates alone is ordinary. Together, they can send the user's password to anybody.
 */
export function findUnsafeSettings(settings: GitSetting[], folder: string): string | null {
  const own = settings.filter(({ isOwn, value }) => isOwn && value !== '')
  const keysOf = (pattern: RegExp, isUnsafe = (_: GitSetting) => true) =>
    own.filter((setting) => pattern.test(setting.key) && isUnsafe(setting)).map(({ key }) => key)
  const programs = keysOf(PROGRAM)
  if (programs.length > 0)
    return `the repository's own settings name a program (${list(programs)}), which is not run here — ${terminalAdvice(folder)}`
  // The user's own settings may save cookies, too, but not in a file that the repository names.
  const savesCookies = settings.some(({ key, value }) => key.endsWith('.savecookies') && !FALSE.test(value))
  const cookies = savesCookies ? keysOf(COOKIES, ({ value }) => !FALSE.test(value)) : []
  if (cookies.length > 0)
    return `the repository's own settings let a server overwrite a file of yours (${list(cookies)}) — if you trust them, ${terminalAdvice(folder)}`
  const proxies = keysOf(PROXY)
  const checks = keysOf(
    CERTIFICATE_CHECK,
    ({ key, value }) => !key.endsWith('.sslverify') || !TRUE.test(value),
  )
  if (proxies.length === 0 || checks.length === 0) return null
  return `the repository's own settings can send your password to another server (${list([...proxies, ...checks])}) — if you trust them, ${terminalAdvice(folder)}`
}

const list = (keys: string[]) => redactUrls([...new Set(keys)].join(', '))
