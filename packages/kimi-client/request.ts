import { text } from 'node:stream/consumers'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { connectionError, errorOfResponse, KimiApiError } from './api-error'
import { readBody } from './read-body'
import type { Connection } from './types'

const DEFAULT_BASE_URL = 'https://api.moonshot.ai/v1'
/** Thinking can take many minutes, but it streams. Only silence is limited, not the total time. */
const SILENCE_TIMEOUT_MS = 180_000
const LOOPBACK_HOST = /^(localhost|127(\.\d+){3}|\[::1\])$/

export const CANCELLED = 'the request was cancelled'

/**
 * Sends a request (a POST if it has a payload) and yields the text of a successful response as it arrives. Every failure
 * is a `KimiApiError`. Leaving the loop closes the connection.
 */
export async function* request(
  connection: Connection,
  path: string,
  payload?: object,
): AsyncGenerator<string> {
  const { apiKey, baseUrl = DEFAULT_BASE_URL, signal, silenceTimeoutMs = SILENCE_TIMEOUT_MS } = connection
  const url = endpointUrl(baseUrl, path)
  // The error that fetch throws for an invalid header value would quote the key.
  if (!/^[!-~]+$/.test(apiKey))
    throw new KimiApiError('the API key contains spaces or other invalid characters')
  const silence = new AbortController()
  const timer = setTimeout(() => silence.abort(), silenceTimeoutMs)
  const anyAbort = signal ? AbortSignal.any([signal, silence.signal]) : silence.signal
  let stage = 'request failed'
  try {
    const response = await fetch(url, {
      method: payload ? 'POST' : 'GET',
      headers: { Authorization: `Bearer ${apiKey}`, 'Content-Type': 'application/json' },
      body: payload && JSON.stringify(payload),
      redirect: 'manual', // to tell where it leads; the key is not sent there
      signal: anyAbort,
    })
    const pageHost = hostOfWebPage(response, url)
    if (pageHost) {
      await response.body?.cancel()
      throw connectionError(
        `a web page of ${pageHost} came instead of a reply — your network may require a sign-in, or block the service`,
      )
    }
    const body = readBody(response, anyAbort)
    if (!response.ok) throw errorOfResponse(response, await text(body), apiKey)
    stage = 'stream interrupted'
    const decoder = new TextDecoder()
    for await (const bytes of body) {
      timer.refresh()
      yield decoder.decode(bytes, { stream: true })
    }
  } catch (error) {
    if (signal?.aborted) throw new KimiApiError(CANCELLED)
    if (error instanceof KimiApiError) throw error
    const reason = silence.signal.aborted ? `no data for ${silenceTimeoutMs / 1000} s` : messageOf(error)
    throw connectionError(`${stage}: ${reason}`)
  } finally {
    clearTimeout(timer)
  }
}

/** Returns the host of the page with which a network's sign-in or filter responds in place of the service. */
function hostOfWebPage({ status, headers }: Response, url: URL): string | undefined {
  if (status >= 300 && status < 400)
    return URL.parse(headers.get('location') ?? '', url.href)?.host || url.host
  const isPage = headers.get('content-type')?.startsWith('text/html')
  // A gateway of the service reports its own failures with a page, too.
  return isPage && status < 429 ? url.host : undefined
}

function endpointUrl(baseUrl: string, path: string): URL {
  const url = URL.parse(`${baseUrl.replace(/\/$/, '')}/${path}`)
  if (url?.protocol === 'https:' || (url?.protocol === 'http:' && LOOPBACK_HOST.test(url.hostname)))
    return url
  throw new KimiApiError('the address of the chat API must be https, or http on the loopback address')
}
