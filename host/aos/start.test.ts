/*
 * Follows the AOS status through three states: no URL, a URL that answers, and no URL again. The
 * pings run every minute, far longer than a poll waits, so the test passes only if a change of the
 * settings triggers one itself.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTeardown } from '@tarn-forge/testing/on-teardown'
import { expect, test } from 'vitest'
import { testHost } from '../testing/test-host'
import { startAosService } from './start'

test('a changed URL takes effect at once', async () => {
  const server = createServer((_request, response) => response.end())
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTeardown(() => void server.close())
  const aosBaseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const { settings, status, ...host } = testHost({})
  startAosService({ ...host, settings, status })
  // Without a URL nothing is pinged, and the state is null, not false.
  expect(status.snapshot().aos).toEqual({ baseUrl: null, reachable: null })
  settings.update((all) => Object.assign(all, { aosBaseUrl }))
  await expect.poll(() => status.snapshot().aos).toEqual({ baseUrl: aosBaseUrl, reachable: true })
  settings.update((all) => Object.assign(all, { aosBaseUrl: undefined }))
  await expect.poll(() => status.snapshot().aos).toEqual({ baseUrl: null, reachable: null })
})
