import { createWriteStream } from 'node:fs'
import { unescape as percentDecode } from 'node:querystring'
import { pipeline } from 'node:stream/promises'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { withoutUrlSecrets } from '@tarn-forge/environment/source-url'

/** Streams the response to a file, following redirects. After an error status no file is written. */
export async function downloadToFile(
  sourceUrl: string,
  destination: string,
  signal?: AbortSignal,
): Promise<void> {
  try {
    const response = await fetch(requestFor(sourceUrl), { signal })
    if (!response.ok || !response.body) {
      await response.body?.cancel()
      throw new Error(`download failed: HTTP ${response.status} from ${withoutUrlSecrets(sourceUrl)}`)
    }
    await pipeline(response.body, createWriteStream(destination), { signal })
  } catch (error) {
    if (!(error instanceof TypeError)) throw error
    throw new Error(`download failed: ${messageOf(error)}`, { cause: error })
  }
}

/** `fetch` rejects a URL with a user name or password, and quotes it in the error. They belong in a header. */
function requestFor(sourceUrl: string): Request {
  const url = new URL(sourceUrl)
  if (!url.username && !url.password) return new Request(url)
  const login = Buffer.from(percentDecode(`${url.username}:${url.password}`)).toString('base64')
  url.username = ''
  url.password = ''
  return new Request(url, { headers: { authorization: `Basic ${login}` } })
}
