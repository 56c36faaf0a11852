/*
 * Runs the real page server on a temporary folder and checks status, content type and caching over
 * HTTP, with a secret file placed just outside the served folder.
 */
import { request } from 'node:http'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test } from 'vitest'
import { PAGE_HOST, startPageServer } from './page-server'

test('only the public files are served, and only to our own windows', async () => {
  const folder = tempFolder({
    'secret.txt': 'secret',
    'page/index.html': '<p>page',
    'page/assets/editor-B2x_9Kd1.js': 'let a',
  })
  const server = await startPageServer(join(folder, 'page'))
  onTestFinished(server.close)

  const get = (path: string, headers: Record<string, string> = {}) =>
    new Promise<(string | number | undefined)[]>((resolve) => {
      const options = { port: server.port, path, headers: { host: PAGE_HOST, ...headers } }
      request(options, (response) => {
        const { 'content-type': type, 'cache-control': cache } = response.headers
        resolve([response.statusCode, type, cache])
        // Discards the body; an unread response would keep its connection occupied.
        response.resume()
      }).end()
    })

  const html = 'text/html; charset=utf-8'
  const script = 'text/javascript; charset=utf-8'
  expect(await get('/?selftest=1')).toEqual([200, html, 'no-cache'])
  expect(await get('/assets/editor-B2x_9Kd1.js')).toEqual([
    200,
    script,
    'public, max-age=31536000, immutable',
  ])
  // URL parsing already reduces the first path to `/secret.txt`, which doesn't exist in the
  // folder. An encoded slash survives parsing and becomes `../secret.txt` only when decoded.
  // `/assets` is a folder, and `%zz` can't be decoded.
  for (const path of [
    '/../secret.txt',
    '/..%2fsecret.txt',
    '/assets/..%5c..%5c..%5csecret.txt',
    '/assets',
    '/%zz',
  ])
    expect([path, (await get(path))[0]]).toEqual([path, 404])
  expect(await get('/', { host: `localhost:${server.port}` })).toEqual([403, undefined, undefined])
})
