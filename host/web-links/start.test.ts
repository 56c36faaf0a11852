/*
 * Checks which base URL a profile gives, which links count as being under it, and how the request
 * handlers behave on a test host with a fake `openLink`. The last test swaps the active
 * environment midway to show that the base URL isn't remembered between requests.
 */
import { resolveEnvironmentProfile } from '@tarn-forge/environment'
import { expect, test } from 'vitest'
import { testHost } from '../testing/test-host'
import { startWebLinksService } from './start'
import { isAllowedWebLink, resolveWebClientBaseUrl } from './web-client-base'

const oneBox = { kind: 'local-onebox', name: 'vm', metadataRoot: 'K:/aot' } as const
/**
 * The spaces and the double slash in `fnoUrl` must be gone from the base URL expected below.
 */
const ude = {
  kind: 'ude',
  name: 'cloud',
  metadataRoot: '',
  dataverseUrl: 'https://org.example',
  fnoUrl: ' https://fno.example// ',
  authProfile: { method: 'device-code' },
} as const

test.each([
  [ude, { baseUrl: 'https://fno.example', source: 'profile' }],
  [
    { ...oneBox, aossUrl: 'https://vm.example/' },
    { baseUrl: 'https://vm.example', source: 'profile' },
  ],
  [
    { ...oneBox, aossUrl: '  ' },
    { baseUrl: expect.stringMatching(/^https:/), source: 'onebox-default' },
  ],
])('the web client of %j', (profile, base) => expect(resolveWebClientBaseUrl(profile)).toEqual(base))

test.each([
  ['https://vm.example', true],
  ['https://vm.example/?mi=CustTable', true],
  ['https://VM.example/?mi=CustTable', false],
  ['https://vm.example.evil/', false],
  ['https://vm.example@evil/', false],
  ['file:///etc/passwd', false],
  ['', false],
])('%s may be opened: %s', (url, allowed) =>
  expect(isAllowedWebLink(url, 'https://vm.example/')).toBe(allowed),
)

test('links open in the environment that is active now, and nowhere else', async () => {
  const opened: string[] = []
  const host = testHost(
    { environmentProfiles: [{ ...oneBox, aossUrl: 'https://vm.example' }], activeEnvironmentProfile: 'vm' },
    {
      async openLink(address) {
        // Thrown before the address is recorded, so the failed link must be missing from `opened`
        // at the end.
        if (address.endsWith('broken')) throw new Error('no browser')
        opened.push(address)
      },
    },
  )
  startWebLinksService(host)
  const open = (payload: unknown) => host.request('weblinks:open', payload)

  expect(await host.request('weblinks:base')).toEqual({
    ok: true,
    baseUrl: 'https://vm.example',
    source: 'profile',
  })
  expect(await open({ url: 'https://vm.example/?mi=CustTable' })).toEqual({ ok: true })
  expect(await open({ url: 'https://vm.example/broken' })).toEqual({
    ok: false,
    reason: 'opening the link in the browser failed: no browser',
  })
  for (const payload of ['https://vm.example', { url: 5 }]) {
    expect(await open(payload)).toEqual({
      ok: false,
      reason: 'weblinks:open expects exactly { url: string }',
    })
  }

  host.openContext.replace({ environment: resolveEnvironmentProfile() })
  expect(await open({ url: 'https://vm.example/' })).toMatchObject({
    ok: false,
    reason: expect.stringMatching(/^refused: "https:\/\/vm.example\/" is not under the active environment's/),
  })
  expect(opened).toEqual(['https://vm.example/?mi=CustTable'])
  // One line for each refusal: the browser failure, the two malformed payloads and the link
  // outside the new environment.
  expect(host.status.channelEntries('aot')).toHaveLength(4)
})
