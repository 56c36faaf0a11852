/**
 * An error that callers tell apart by its code. If a request handler throws it, the page's call is rejected with the
 * same code and details.
 */
export class CodedError extends Error {
  constructor(
    message: string,
    readonly code: string,
    /** Plain data about the failure. */
    readonly details?: object,
  ) {
    super(message)
  }
}
