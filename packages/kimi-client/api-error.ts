import { parseJson } from '@tarn-forge/common/parse-json'
import { truncate } from '@tarn-forge/common/truncate'
import { isRecord } from '@tarn-forge/common/type-guards'

const MAX_MESSAGE_LENGTH = 500

export class KimiApiError extends Error {
  constructor(
    message: string,
    /** The HTTP status, if the service responded with an error. */
    readonly status: number | null = null,
    /** Whether the same request may succeed later. */
    readonly retryable = status === 429 || (status !== null && status >= 500),
    /** How long the service asks to wait, if it said so. */
    readonly retryAfterSeconds: number | null = null,
  ) {
    super(message)
  }
}

/** A refusal that passes with time, unlike an exhausted quota, which has the same status. */
export class RateLimitError extends KimiApiError {
  constructor(message: string, retryAfterSeconds: number | null) {
    const hint = retryAfterSeconds ? `; retry-after ${retryAfterSeconds}s` : ''
    super(`rate limit: ${message}${hint}`, 429, true, retryAfterSeconds)
  }
}

export function errorOfResponse(
  { status, statusText, headers }: Response,
  body: string,
  apiKey: string,
): KimiApiError {
  // A gateway's error page is not JSON.
  const { type, message = statusText || 'the service reported an error' } =
    readError(parseJson(body), apiKey) ?? {}
  if (status !== 429 || type === 'exceeded_current_quota_error') return new KimiApiError(message, status)
  const seconds =
    Number(headers.get('retry-after')) || Number(/try again after ([\d.]+) s/i.exec(message)?.[1])
  return new RateLimitError(message, seconds > 0 ? Math.ceil(seconds) : null)
}

/** The error of a connection or stream that broke off, which a new request may get over. */
export function connectionError(message: string): KimiApiError {
  return new KimiApiError(message, null, true)
}

/**
 * Returns the error in a response body or a stream chunk, or null if there is none. The service may repeat the API key
 * in it, which is masked: the message is shown and logged.
 */
export function readError(value: unknown, apiKey: string): { type?: unknown; message?: string } | null {
  if (!isRecord(value) || !isRecord(value.error)) return null
  const { type, message } = value.error
  if (typeof message !== 'string') return { type }
  return { type, message: truncate(message.replaceAll(apiKey, '[key]'), MAX_MESSAGE_LENGTH) }
}
