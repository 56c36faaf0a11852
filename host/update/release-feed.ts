import { createPublicKey, type KeyObject, verify } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { readFile } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { get } from 'node:https'
import { pipeline } from 'node:stream/promises'
import { errorCode } from '@tarn-forge/common/error-code'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { parseJson } from '@tarn-forge/common/parse-json'
import { fieldsOf, isNonEmptyString } from '@tarn-forge/common/type-guards'

export interface UpdaterConfig {
  feedUrl: URL
  /** The publisher's Ed25519 key. */
  publicKey: KeyObject
}

/** The feed is one JSON object with these members. */
export interface Release {
  version: string
  /** The installer's address, absolute or relative to the feed. */
  url: string
  /** The installer's SHA-512, in Base64. */
  sha512: string
  /** The Base64 signature of "tarn-forge <version> <sha512>". */
  signature: string
}

const IDLE_TIMEOUT_MS = 60_000
const MAX_REDIRECTS = 5
const MAX_FEED_LENGTH = 1_000_000

/** Reads a JSON file with `feedUrl` and `publicKey` (PEM). */
export async function readUpdaterConfig(path: string): Promise<UpdaterConfig> {
  const { feedUrl, publicKey } = fieldsOf(parseJson(new TextDecoder().decode(await readFile(path))))
  if (typeof feedUrl !== 'string' || typeof publicKey !== 'string')
    throw new Error(`${path} must contain "feedUrl" and "publicKey"`)
  return { feedUrl: new URL(feedUrl), publicKey: createPublicKey(publicKey) }
}

export async function fetchRelease(feedUrl: URL): Promise<Release> {
  let body = ''
  for await (const chunk of (await request(feedUrl)).setEncoding('utf8')) {
    body += chunk
    if (body.length > MAX_FEED_LENGTH) throw new Error('the update feed is too large')
  }
  const { version, url, sha512, signature } = fieldsOf(parseJson(body))
  if (
    isNonEmptyString(version) &&
    isNonEmptyString(url) &&
    isNonEmptyString(sha512) &&
    isNonEmptyString(signature)
  )
    return { version, url, sha512, signature }
  throw new Error('the update feed does not describe a release')
}

/** The signature also covers the version, so that an old installer can't be offered as a new one. */
export function isSignedBy({ version, sha512, signature }: Release, publicKey: KeyObject): boolean {
  const message = Buffer.from(`tarn-forge ${version} ${sha512}`)
  return verify(null, message, publicKey, Buffer.from(signature, 'base64'))
}

/** Saves the response as a new executable file. Reports each whole percent if the server states the length. */
export async function downloadFile(url: URL, path: string, onProgress: (percent: number) => void) {
  const response = await request(url)
  const total = Number(response.headers['content-length'])
  let received = 0
  let reported = 0
  response.on('data', (chunk: Buffer) => {
    received += chunk.length
    const percent = Math.round((received / total) * 100)
    if (percent > reported) {
      reported = percent
      onProgress(percent)
    }
  })
  try {
    await pipeline(response, createWriteStream(path, { flags: 'wx', mode: 0o700 }))
  } catch (error) {
    if (errorCode(error) === 'ECONNRESET') throw new Error('the download was interrupted', { cause: error })
    throw error
  }
}

/** Follows redirects itself, so that none of them can leave HTTPS. */
async function request(url: URL, redirectsLeft = MAX_REDIRECTS): Promise<IncomingMessage> {
  if (url.protocol !== 'https:') throw new Error('updates are only fetched over HTTPS')
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    const outgoing = get(url, { timeout: IDLE_TIMEOUT_MS }, resolve)
    outgoing.on('timeout', () => outgoing.destroy(new Error('timed out')))
    outgoing.on('error', (error) => {
      const reason = messageOf(error) || errorCode(error)
      reject(new Error(`${url.host} can't be reached (${reason})`, { cause: error }))
    })
  })
  const { statusCode = 0, headers } = response
  if (statusCode === 200) return response
  response.destroy()
  if (statusCode >= 300 && statusCode < 400 && headers.location && redirectsLeft > 0)
    return request(new URL(headers.location, url), redirectsLeft - 1)
  throw new Error(`${url.host} responded with HTTP ${statusCode}`)
}
