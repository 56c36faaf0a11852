/*
 * Runs the ping against a local server that answers with whatever status the path asks for, so
 * each case is just a path and the expected result.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { isAosReachable } from './aos-ping'

const server = createServer((request, response) => {
  const status = Number(request.url?.slice(1))
  // For "/0" no response is ever sent, which is how the timeout is provoked. The redirect target
  // can't be reached, so the 302 case passes only if the redirect isn't followed.
  if (status > 0) response.writeHead(status, { location: 'http://127.0.0.1:1' }).end()
})
let address = ''

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => {
  // Closing the server waits for open connections, so they are ended first.
  server.closeAllConnections()
  server.close()
})

test.each([
  ['responds', '/200', true],
  ['asks for a login', '/401', true],
  ['redirects to a sign-in page that is out of reach', '/302', true],
  ['has no such page', '/404', false],
  ['fails', '/500', false],
])('an AOS that %s', async (_, path, reachable) => {
  expect(await isAosReachable(address + path)).toBe(reachable)
})

test('a timeout and a refused connection count as unreachable', async () => {
  expect(await isAosReachable(`${address}/0`, 300)).toBe(false)
  expect(await isAosReachable('http://127.0.0.1:1')).toBe(false)
})
