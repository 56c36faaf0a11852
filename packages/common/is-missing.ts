import { errorCode } from './error-code'

/** Whether a file operation failed because nothing is there. */
export function isMissing(error: unknown): boolean {
  return errorCode(error) === 'ENOENT'
}
