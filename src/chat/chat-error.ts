/**
 * Classifies an error by its text: `HTTP 503, retry after 20s` is retryable, with "20" as a
 * string.
 */
const RETRYABLE = /HTTP (429|5\d\d)|rate.?limit|too many requests|request failed|stream interrupted/i
const RETRY_AFTER = /retry[- ]?after\D*(\d+)/i

export function classifyChatError(text: string): { retryable: boolean; retryAfterSeconds?: string } {
  return { retryable: RETRYABLE.test(text), retryAfterSeconds: RETRY_AFTER.exec(text)?.[1] }
}
