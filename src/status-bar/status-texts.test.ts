/*
 * Checks the text and tone of each status channel without a page. Each row names a channel and
 * only the fields that differ from an idle snapshot, so the row shows which field causes the text.
 */
import { expect, test } from 'vitest'
import type { StatusSnapshot } from '../../host/status/channels'
import { formatEtaSeconds, type StatusChannel, statusChannelText } from './status-texts'

/**
 * With no change applied, the first three channels are `ok`, while `aos` is still pinging because
 * `reachable` is null.
 */
const idle: StatusSnapshot = {
  aot: {
    root: '',
    ready: true,
    indexing: false,
    elements: 4120,
    methods: 1_031_877,
    cached: true,
    lastIndexedAt: null,
    progress: null,
    dbPath: null,
  },
  lsp: { state: 'connected', retryCount: 0, dbAttached: null, lastError: null, languageFeatures: 'full' },
  compile: { xppcPath: 'xppc', packagesPath: null, lastCompile: null, building: null },
  aos: { baseUrl: 'https://local', reachable: null },
}
/**
 * The null tier selects the wording with the file count, and null percentage and remaining time
 * are left out of the text.
 */
const progress = { files: 500, rate: 81, percent: null, etaSeconds: null, tier: null, label: null }
/**
 * The duration of 12,600 ms is 12.6 s, which the expected texts show rounded as `13s`.
 */
const built = { module: 'Fleet', errors: 0, warnings: 3, durationMs: 12_600 }

// Several rows set competing fields to pin down which one wins. A missing compiler hides the last
// result, a running build hides it too, and `unsuccessful` gives `err` even with 0 errors.
test.each<[StatusChannel, object, text: string, tone: string]>([
  ['aot', {}, 'AOT: 4,120 el / 1,031,877 m (cache)', 'ok'],
  ['aot', { cached: false }, 'AOT: 4,120 el / 1,031,877 m (full)', 'ok'],
  ['aot', { failure: 'disk is full' }, 'AOT: index incomplete', 'err'],
  ['aot', { ready: false }, 'AOT: starting...', 'dim'],
  ['aot', { ready: false, indexing: true }, 'AOT: indexing...', 'busy'],
  ['aot', { progress }, 'AOT: indexing 500 files (81/s)', 'busy'],
  [
    'aot',
    { progress: { ...progress, percent: 40, etaSeconds: 75 } },
    'AOT: indexing 500 files (81/s 40% ~75s)',
    'busy',
  ],
  [
    'aot',
    { progress: { ...progress, rate: 123, tier: 2, label: 'methods', etaSeconds: 75 } },
    'AOT: indexing tier 2/4 · methods · 123 f/s · ETA 1m 15s',
    'busy',
  ],
  ['lsp', {}, 'LSP: connected (…)', 'ok'],
  ['lsp', { dbAttached: true }, 'LSP: connected (db)', 'ok'],
  ['lsp', { dbAttached: false }, 'LSP: connected (no-db)', 'ok'],
  ['lsp', { state: 'attaching' }, 'LSP: attaching...', 'busy'],
  ['lsp', { state: 'attaching', retryCount: 2 }, 'LSP: attaching retry 2...', 'busy'],
  ['lsp', { state: 'down' }, 'LSP: down', 'err'],
  ['compile', {}, 'xppc: ready', 'ok'],
  ['compile', { xppcPath: null, lastCompile: built }, 'xppc: not found', 'dim'],
  ['compile', { lastCompile: built }, 'xppc: Fleet 0e/3w 13s', 'ok'],
  ['compile', { lastCompile: { ...built, errors: 1 } }, 'xppc: Fleet 1e/3w 13s', 'err'],
  ['compile', { lastCompile: { ...built, unsuccessful: true } }, 'xppc: Fleet 0e/3w 13s', 'err'],
  ['compile', { lastCompile: built, building: 'Fleet' }, 'xppc: building Fleet...', 'busy'],
  ['aos', {}, 'AOS: pinging...', 'dim'],
  ['aos', { baseUrl: null }, 'AOS: not configured', 'dim'],
  ['aos', { reachable: true }, 'AOS: reachable', 'ok'],
  ['aos', { reachable: false }, 'AOS: unreachable', 'err'],
])('%s with %o is shown as "%s"', (channel, change, text, tone) => {
  // Replaces fields one level deep only, so a row that changes a nested object such as `progress`
  // has to spread the rest of it itself.
  const snapshot = { ...idle, [channel]: { ...idle[channel], ...change } }
  expect(statusChannelText(channel, snapshot)).toEqual({ text, tone })
})

// Covers a time below one minute, one with both parts, and a whole number of minutes, where the
// seconds are dropped.
test.each([
  [59, '59s'],
  [90, '1m 30s'],
  [120, '2m'],
])('%i seconds are formatted as %s', (seconds, text) => expect(formatEtaSeconds(seconds)).toBe(text))
