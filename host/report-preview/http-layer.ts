import { type IncomingMessage, request as requestHttp } from 'node:http'
import { request as requestHttps } from 'node:https'
import type { Readable } from 'node:stream'
import { errorCode } from '@tarn-forge/common/error-code'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { decodeOutput, startProcess, systemProgram } from '@tarn-forge/process-runner'

export interface ReportHttpRequest {
  method: 'GET' | 'POST'
  url: string
  headers?: Record<string, string>
  body?: Buffer
  timeoutMs: number
}

export interface ReportHttpResponse {
  status: number
  /** The names are in lower case. */
  headers: Record<string, string>
  body: Buffer
}

/** Sends one request without following redirects. It rejects if no complete response arrives in time. */
export type ReportHttpLayer = (request: ReportHttpRequest) => Promise<ReportHttpResponse>

/** A larger PDF takes too long to reach a page, and the messages behind it have to wait. */
const MAX_RESPONSE_MB = 32

/**
 * Node can't authenticate as the logged-on Windows user, so on Windows requests go through the system's curl.
 * Aborting `shutdown` cancels all requests.
 */
export function createSystemHttpLayer(
  shutdown: AbortSignal,
  curl = process.platform === 'win32' ? systemProgram('curl.exe') : null,
): ReportHttpLayer {
  return async (request) => {
    const timeout = AbortSignal.timeout(request.timeoutMs)
    const signal = AbortSignal.any([shutdown, timeout])
    try {
      return await (curl ? sendWithCurl(curl, request, signal) : sendWithNode(request, signal))
    } catch (cause) {
      if (shutdown.aborted) throw new Error('the request was cancelled', { cause })
      if (timeout.aborted) throw new Error(`the request timed out after ${request.timeoutMs} ms`, { cause })
      throw new Error(messageOf(cause) || errorCode(cause), { cause })
    }
  }
}

async function sendWithNode(
  { method, url, headers, body }: ReportHttpRequest,
  signal: AbortSignal,
): Promise<ReportHttpResponse> {
  const { protocol, pathname } = new URL(url)
  // The query is taken as written, because `URL` would percent-encode its apostrophes.
  const path = pathname + (/\?.*/.exec(url)?.[0] ?? '')
  const send = protocol === 'https:' ? requestHttps : requestHttp
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    send(url, { method, path, headers, signal, agent: false }, resolve).on('error', reject).end(body)
  })
  const responseBody = await readLimited(response)
  // A body that is delimited by the end of the connection also ends without an error when it is aborted.
  signal.throwIfAborted()
  return {
    status: response.statusCode ?? 0,
    headers: Object.fromEntries(
      Object.entries(response.headers).map(([name, value]) => [name, String(value)]),
    ),
    body: responseBody,
  }
}

async function sendWithCurl(
  curl: string,
  { method, url, headers = {}, body }: ReportHttpRequest,
  signal: AbortSignal,
): Promise<ReportHttpResponse> {
  const args = [
    '--disable', // ignores the user's .curlrc; it must be the first argument
    ...['--silent', '--show-error', '--include', '--globoff', '--proto', '=http,https', '--noproxy', '*'],
    // An empty name and password select the credentials of the logged-on user.
    ...['--ntlm', '--negotiate', '--user', ':'],
    ...Object.entries(headers).flatMap(([name, value]) => ['--header', `${name}: ${value}`]),
    ...(method === 'POST' ? ['--data-binary', '@-'] : []),
    ...['--url', url],
  ]
  const child = startProcess(curl, args, { signal })
  child.stdin.end(body)
  let errorText = ''
  decodeOutput(child.stderr, (text) => {
    errorText += text
  })
  try {
    const [output, exit] = await Promise.all([readLimited(child.stdout), child.finished])
    if (exit.exitCode !== 0) throw new Error(errorText.trim().split(/\r?\n/)[0] || exit.reason)
    return parseCurlOutput(output)
  } finally {
    child.kill()
  }
}

/** Curl prints the headers of every response, including "100 Continue" and the authentication challenges. */
function parseCurlOutput(output: Buffer): ReportHttpResponse {
  const headerEnd = output.indexOf('\r\n\r\n')
  const [statusLine = '', ...lines] = output.toString('latin1', 0, Math.max(headerEnd, 0)).split('\r\n')
  const status = Number(/^HTTP\/[\d.]+ (\d{3})/.exec(statusLine)?.[1])
  if (!status) throw new Error('the server sent no valid HTTP response')
  const body = output.subarray(headerEnd + 4)
  if ((status < 200 || status === 401) && body.toString('latin1', 0, 5) === 'HTTP/')
    return parseCurlOutput(body)
  const headers = lines.map((line) => {
    const [name = '', ...value] = line.split(':')
    return [name.toLowerCase(), value.join(':').trim()]
  })
  return { status, headers: Object.fromEntries(headers), body }
}

/** Reads a stream to its end. A stream that exceeds the limit is destroyed. */
async function readLimited(stream: Readable): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of stream) {
    size += chunk.length
    if (size > MAX_RESPONSE_MB * 2 ** 20) throw new Error(`the response is larger than ${MAX_RESPONSE_MB} MB`)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}
