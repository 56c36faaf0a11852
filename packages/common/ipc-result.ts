import { errorCode } from './error-code'

/** `reason` is a text for the user. Refusals that a caller must tell apart have a `code`. */
export interface Refusal<Code extends string = never> {
  ok: false
  reason: string
  code?: Code
}

/** Data or a refusal. A refusal may carry further fields, which are the second type argument. */
export type Result<T = unknown, Details = unknown> =
  ({ ok: true } & T) | ({ ok: false; reason: string } & Details)

/** The result of a request handler: data, a refusal, or a dialog the user dismissed. */
export type IpcResult<T = unknown, Code extends string = never> =
  | ({ ok: true; already?: true; warning?: string } & T)
  | (Refusal<Code> & { canceled?: undefined })
  | { ok: false; canceled: true; reason?: undefined; code?: undefined }

/** Like `Result`, for channels that report the reason in `error`. */
export type ErrorResult<T = unknown> = ({ ok: true } & T) | { ok: false; error: string }

export function refuse(reason: string): Refusal
export function refuse<Code extends string>(reason: string, code: Code): Refusal<Code>
export function refuse(reason: string, code?: string): Refusal<string> {
  return { ok: false, reason, ...(code && { code }) }
}

/** Runs the work and returns its result, or what it throws as a refusal. */
export async function refuseOnError<R extends { ok: boolean }>(
  work: () => R | Promise<R>,
): Promise<R | Refusal> {
  try {
    return await work()
  } catch (error) {
    return refuse(messageOf(error))
  }
}

export function failedWith(error: unknown): { ok: false; error: string } {
  return { ok: false, error: messageOf(error) }
}

/** Runs the work and returns its fields as a success, or what it throws as a failure. */
export async function toErrorResult<T>(work: () => T | Promise<T>): Promise<ErrorResult<T>> {
  try {
    return { ok: true, ...(await work()) }
  } catch (error) {
    return failedWith(error)
  }
}

/** What Node's error codes mean to a user; `path` is '' where the error names none. */
const SYSTEM_ERRORS: Readonly<Record<string, (path: string) => string>> = {
  ENOSPC: () => 'the disk is full',
  EDQUOT: () => 'the disk is full',
  EROFS: () => 'the disk is read-only',
  EBUSY: () => 'another program has it open',
  ENOENT: (path) => `no such file or folder${path && `: ${path}`}`,
  EACCES: (path) => `access${path && ` to ${path}`} is denied`,
  EPERM: (path) => `access${path && ` to ${path}`} is denied`,
  EEXIST: (path) => `${path || 'the file'} already exists`,
  ENOTDIR: (path) => `${path || 'the path'} is not a folder, or not inside one`,
  EISDIR: (path) => `${path || 'the path'} is a folder, not a file`,
  ENOTEMPTY: (path) => `${path || 'the folder'} is not empty`,
  ENAMETOOLONG: () => 'the path is too long',
}

/** What the error codes of a connection mean; `server` is '' where the error names none. */
const NETWORK_ERRORS: Readonly<Record<string, (server: string) => string>> = {
  ECONNREFUSED: (server) => `no server responds${server && ` at ${server}`}`,
  ECONNRESET: () => 'the server closed the connection',
  // The codes with this prefix are those of `fetch`.
  UND_ERR_SOCKET: () => 'the server closed the connection',
  UND_ERR_CONNECT_TIMEOUT: () => 'the server does not respond',
  ENOTFOUND: (server) => `the server${server && ` ${server}`} was not found`,
  EAI_AGAIN: (server) => `the server${server && ` ${server}`} was not found`,
  ETIMEDOUT: (server) => `the server${server && ` ${server}`} does not respond`,
}

/** Returns the text for the user. It may not name the file, so callers that work on several files must do that. */
export function messageOf(error: unknown): string {
  // `fetch` only reports "fetch failed" or "terminated"; the cause has the reason.
  if (error instanceof TypeError && error.cause instanceof Error)
    return messageOf(error.cause) || error.message
  const message = error instanceof Error ? error.message : String(error)
  const [, networkCode = errorCode(error), server = ''] = /^[a-z]+ (E[A-Z_]+)(?: (\S+))?$/.exec(message) ?? []
  const networkText = NETWORK_ERRORS[networkCode]?.(server)
  if (networkText) return networkText
  // libgit2 may report its last failed look-up of a setting in place of the error that it has no text for.
  if (/^libgit2 error: (no error$|config value '.*' was not found)/.test(message))
    return 'git gives no reason; the disk may be full'
  // Windows reports a folder with an open file in this way, too.
  if (message.startsWith('EPERM: operation not permitted, rename ')) {
    return 'another program has it open, or you may not change it'
  }
  const [, code = '', description, path = ''] =
    /^(E[A-Z0-9]+): ([^,]*)(?:, \w+(?: '(.*?)'(?: -> '.*')?)?$)?/s.exec(message) ?? []
  const text = SYSTEM_ERRORS[code]?.(path)
  if (text) return text
  return description && errorCode(error) === code ? `${description}${path && `: ${path}`}` : message
}
