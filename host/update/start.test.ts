import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { once } from 'node:events'
import { appendFileSync, existsSync, readdirSync, readFileSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { createServer, globalAgent } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { onTeardown } from '@tarn-forge/testing/on-teardown'
import { installStandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { generate } from 'selfsigned'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { testHost } from '../testing/test-host'
import type { UpdateSnapshot } from './channels'
import { RELEASES_URL } from './installation'
import { openProofLog } from './proof-mode'
import type { Release } from './release-feed'
import { startUpdateService } from './start'
import { DEFAULT_CHECK_INTERVAL_MS } from './update-service'

const tls = generate([{ name: 'commonName', value: '127.0.0.1' }], {
  keySize: 2048,
  algorithm: 'sha256',
  extensions: [{ name: 'subjectAltName', altNames: [{ type: 7, ip: '127.0.0.1' }] }],
})
globalAgent.options.ca = tls.cert
const publisher = generateKeyPairSync('ed25519')
const sha512Of = (bytes: Buffer) => createHash('sha512').update(bytes).digest('base64')
const VERIFICATION_FAILED = 'update verification failed'

afterEach(() => {
  vi.unstubAllEnvs()
  vi.useRealTimers()
})

/** Starts version 1.2.3 from a folder with these files. */
function startCopy(files: Record<string, string>, settings = {}) {
  const quit = vi.fn(async () => host.emitWillQuit())
  const host: ReturnType<typeof testHost> = testHost(settings, { quit })
  startUpdateService(host, tempFolder(files))
  const state = () => host.request('update:state')
  const downloads = join(host.shell.localDataFolder, 'pending-update')
  return {
    ...host,
    quit,
    state,
    pushedStates: () => host.pushes.map(([, snapshot]) => (snapshot as UpdateSnapshot).state),
    reaches: (expected: Partial<UpdateSnapshot>) =>
      expect.poll(state, { timeout: 20_000 }).toMatchObject(expected),
    downloads: () =>
      existsSync(downloads) ? readdirSync(downloads).map((name) => join(downloads, name)) : [],
  }
}

interface FeedOptions {
  version?: string
  /** Replaces the stand-in installer. */
  content?: string
  /** Changes the feed after it has been signed. */
  tamper?(bytes: Buffer): Partial<Release>
  send?(response: ServerResponse, bytes: Buffer): void
}

/** Starts an installed copy whose HTTPS feed offers a stand-in installer. */
async function startInstalled({ version = '2.0.0', content, tamper, send }: FeedOptions = {}) {
  const installer = installStandIn('scripted', join(tempFolder(), 'setup'))
  const bytes = content ? Buffer.from(content) : readFileSync(installer.path)
  const sha512 = sha512Of(bytes)
  const signature = sign(null, Buffer.from(`tarn-forge ${version} ${sha512}`), publisher.privateKey).toString(
    'base64',
  )
  const feed = { isDown: false }
  const server = createServer({ key: tls.private, cert: tls.cert }, ({ url }, response) => {
    if (feed.isDown) response.writeHead(503).end()
    else if (url === '/latest.json')
      response.end(JSON.stringify({ version, url: 'setup.exe', sha512, signature, ...tamper?.(bytes) }))
    else if (send) send(response, bytes)
    else response.end(bytes)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTeardown(() => server.close().closeAllConnections())
  const config = {
    feedUrl: `https://127.0.0.1:${(server.address() as AddressInfo).port}/latest.json`,
    publicKey: publisher.publicKey.export({ type: 'spki', format: 'pem' }),
  }
  const installerArgs = () => installer.calls().map(({ args }) => args)
  return { ...startCopy({ 'resources/app-update.json': JSON.stringify(config) }), feed, installerArgs }
}

const withChangedByte = (bytes: Buffer) => Buffer.concat([bytes.subarray(0, -1), Buffer.from(' ')])

test.each<[string, FeedOptions, string]>([
  [
    'a changed byte',
    { send: (response, bytes) => response.end(withChangedByte(bytes)) },
    VERIFICATION_FAILED,
  ],
  [
    'a changed byte with a matching checksum',
    {
      send: (response, bytes) => response.end(withChangedByte(bytes)),
      tamper: (bytes) => ({ sha512: sha512Of(withChangedByte(bytes)) }),
    },
    VERIFICATION_FAILED,
  ],
  [
    'an old release under a new version',
    { version: '1.0.0', tamper: () => ({ version: '9.0.0' }) },
    VERIFICATION_FAILED,
  ],
  [
    'a redirect to HTTP',
    { send: (response) => response.writeHead(302, { location: 'http://127.0.0.1:1/' }).end() },
    'updates are only fetched over HTTPS',
  ],
  [
    'a download that is cut off',
    {
      send: (response, bytes) =>
        response
          .writeHead(200, { 'content-length': bytes.length })
          .write(bytes.subarray(0, 9), () => response.destroy()),
    },
    'the download was interrupted',
  ],
  ['an unsigned feed', { tamper: () => ({ signature: '' }) }, 'the update feed does not describe a release'],
])('%s never becomes ready and leaves no file', async (_, options, error) => {
  const copy = await startInstalled(options)
  await copy.reaches({ state: 'error', error })
  expect(copy.pushedStates()).not.toContain('ready')
  expect(copy.downloads()).toEqual([])
  expect(await copy.request('update:install')).toEqual({
    ok: false,
    reason: 'no downloaded update to install',
  })
})

test.each(['update:install', 'quit'])('an installer changed on disk is deleted at %s', async (trigger) => {
  const copy = await startInstalled()
  await copy.reaches({ state: 'ready' })
  appendFileSync(copy.downloads()[0]!, '\n')
  if (trigger === 'quit') copy.emitWillQuit()
  else expect(await copy.request(trigger)).toEqual({ ok: false, reason: VERIFICATION_FAILED })
  expect([copy.downloads(), copy.installerArgs()]).toEqual([[], []])
})

test('a release that is withdrawn from the feed is deleted instead of installed at quit', async () => {
  const change: Partial<Release> = {}
  const copy = await startInstalled({ tamper: () => change })
  await copy.reaches({ state: 'ready' })
  change.version = '1.2.3'
  expect(await copy.request('update:check')).toMatchObject({ state: 'idle' })
  expect(copy.downloads()).toEqual([])
})

// Windows can't run the stand-in script under the name of an .exe file.
describe.skipIf(process.platform === 'win32')('a verified update', () => {
  test('is downloaded at start and installed on request', async () => {
    const copy = await startInstalled()
    await copy.reaches({ state: 'ready', latestVersion: '2.0.0', downloadPercent: 100 })
    expect([...new Set(copy.pushedStates())]).toEqual(['checking', 'available', 'downloading', 'ready'])
    expect(await copy.request('update:install')).toEqual({ ok: true })
    await expect.poll(copy.installerArgs).toEqual([['/relaunch']])
  })

  test('is installed silently at the next quit if the restart is cancelled', async () => {
    const copy = await startInstalled()
    await copy.reaches({ state: 'ready' })
    copy.quit.mockResolvedValueOnce()
    expect(await copy.request('update:install')).toEqual({ ok: false, canceled: true })
    copy.emitWillQuit()
    await expect.poll(copy.installerArgs).toEqual([['/S']])
  })

  test('is installed at once in proof mode, which stays on for one more start', async () => {
    const log = join(tempFolder(), 'proof.log')
    vi.stubEnv('XPP_CANARY_UPDATE_PROOF', '1').stubEnv('XPP_CANARY_UPDATE_PROOF_LOG', log)
    const copy = await startInstalled()
    await expect.poll(copy.installerArgs, { timeout: 20_000 }).toEqual([['/S', '/relaunch']])
    openProofLog(copy.shell.dataFolder, {})?.('relaunched')
    expect(openProofLog(copy.shell.dataFolder, {})).toBeNull()
    const lines = readFileSync(log, 'utf8').trim().split('\n')
    expect(lines.map((line) => JSON.parse(line).event).join(' ')).toBe(
      'boot checking-for-update update-available download-progress update-downloaded relaunched',
    )
  })

  test('whose installer fails to start is recorded in the proof log', async () => {
    const log = join(tempFolder(), 'proof.log')
    vi.stubEnv('XPP_CANARY_UPDATE_PROOF', '1').stubEnv('XPP_CANARY_UPDATE_PROOF_LOG', log)
    await startInstalled({ content: '#!/missing/interpreter\n' })
    await expect
      .poll(() => readFileSync(log, 'utf8'), { timeout: 20_000 })
      .toMatch(/"quit-and-install-error".*ENOENT/)
  })
})

test('the same version is no update, and a repeated failure is pushed once', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const copy = await startInstalled({ version: 'v1.2.3-beta' })
  await copy.reaches({ state: 'idle', latestVersion: 'v1.2.3-beta', checkedAt: expect.any(String) })
  copy.feed.isDown = true
  vi.advanceTimersByTime(DEFAULT_CHECK_INTERVAL_MS)
  await copy.reaches({ state: 'error', error: expect.stringContaining('HTTP 503') })
  for (const isDown of [true, false, true]) {
    copy.feed.isDown = isDown
    await copy.request('update:check')
  }
  expect(copy.pushedStates().join(' ')).toBe(
    'checking idle checking error checking checking idle checking error',
  )
  expect(await copy.request('update:download')).toEqual({ ok: false, reason: 'no update to download' })
})

test.each<[string, Record<string, string>, Partial<UpdateSnapshot>, string]>([
  ['a run from source', { 'host/main.ts': '' }, { state: 'idle' }, 'the automatic updater is unavailable'],
  ['a portable copy', {}, { state: 'manual', manualUrl: RELEASES_URL }, 'manual-download'],
  [
    'a damaged configuration',
    { 'app-update.json': '{' },
    { state: 'error' },
    'the automatic updater is unavailable',
  ],
])('%s never checks', async (_, files, snapshot, reason) => {
  const copy = startCopy(files)
  await copy.request('update:check')
  await copy.reaches(snapshot)
  expect(await copy.request('update:download')).toMatchObject({ ok: false, reason })
  expect(copy.pushedStates()).not.toContain('checking')
})

test.each([
  [undefined, true],
  ['1.2', true],
  ['v1.2.3-beta', false],
  ['1.10.0', false],
])("with %s seen, What's New is pending: %s", async (lastSeenVersion, pending) => {
  const { request } = startCopy({ 'changelogs/CHANGELOG-v1.2.md': '# Notes' }, { lastSeenVersion })
  expect(await request('whatsNew:pending')).toMatchObject({ pending, markdown: pending ? '# Notes' : null })
  expect(await request('whatsNew:pending', { includeSeen: true })).toMatchObject({ markdown: '# Notes' })
})

test('without a changelog the generic notes are pending until they are marked as seen', async () => {
  const { request } = startCopy({})
  expect(await request('whatsNew:pending')).toMatchObject({ pending: true, source: 'fallback' })
  expect(await request('whatsNew:markSeen')).toEqual({ ok: true, version: '1.2.3' })
  expect(await request('whatsNew:pending')).toMatchObject({ pending: false, markdown: null })
})
