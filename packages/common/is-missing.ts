import { errorCode } from './error-code'

/** Whether a file operation failed because the path doesn't exist. */
export function isMissing(error: unknown): boolean {
  return errorCode(error) === 'ENOENT'
}
