import { CodedError } from '@tarn-forge/common/coded-error'

/** The messages between a page's bridge script and the host's router, sent as JSON. */
export type PageMessage =
  /** `context` is the number of the open context that the user saw when choosing what the request changes. */
  | { kind: 'request'; id: number; channel: string; args: unknown[]; context?: number }
  | { kind: 'send'; channel: string; args: unknown[] }

export type HostMessage =
  | { kind: 'response'; id: number; value?: unknown }
  /** `code` is that of the thrown error, such as "ENOENT". `details` are those of a `CodedError`. */
  | { kind: 'failure'; id: number; message: string; code?: string; details?: object }
  | { kind: 'push'; channel: string; args: unknown[] }

/** Rebuilds the error of a failed request, so that `errorCode` and `isMissing` work on it in the page too. */
export function errorFromFailure({ message, code, details }: HostMessage & { kind: 'failure' }): Error {
  return code ? new CodedError(message, code, details) : new Error(message)
}
