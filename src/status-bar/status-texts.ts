/*
 * Turns a status snapshot into the short text and tone of each channel segment.
 * `statusChannelText` picks the formatter for a channel, and each formatter tests its conditions
 * from most to least urgent and returns at the first match. Nothing here keeps state or touches
 * the page, so the order of the tests alone decides what the user sees.
 */
import type { StatusSnapshot } from '../../host/status/channels'

/**
 * Derived from the snapshot, so a new field there also needs a title and a case below before the
 * code compiles.
 */
export type StatusChannel = keyof StatusSnapshot

/** "dim" marks a service that is waiting, missing or not configured. */
export type StatusTone = 'busy' | 'ok' | 'err' | 'dim'

interface StatusText {
  text: string
  tone: StatusTone
}

/** The key order is the order of the segments. */
export const STATUS_CHANNEL_TITLES: Record<StatusChannel, string> = {
  aot: 'AOT index',
  lsp: 'Language server',
  compile: 'Compile bridge',
  aos: 'AOS',
}

export function statusChannelText(channel: StatusChannel, snapshot: StatusSnapshot): StatusText {
  switch (channel) {
    case 'aot':
      return indexText(snapshot.aot)
    case 'lsp':
      return languageServerText(snapshot.lsp)
    case 'compile':
      return compilerText(snapshot.compile)
    case 'aos':
      return aosText(snapshot.aos)
  }
}

/**
 * Expects whole seconds: 75 gives 1 minute and remainder 15, so `1m 15s`, while 120 gives `2m`.
 */
export function formatEtaSeconds(seconds: number): string {
  const minutes = Math.floor(seconds / 60)
  const remainder = seconds % 60
  if (minutes === 0) return `${remainder}s`
  return remainder === 0 ? `${minutes}m` : `${minutes}m ${remainder}s`
}

/**
 * The fixed locale makes 4120 read `4,120` whatever the user's language is.
 */
const formatCount = (count: number) => count.toLocaleString('en-US')

function indexText({
  progress,
  indexing,
  ready,
  elements,
  methods,
  cached,
  failure,
}: StatusSnapshot['aot']): StatusText {
  // The loose comparison covers both missing progress and a null tier. Tiered progress has to be
  // tested first, since the next condition would accept it too.
  if (progress?.tier != null) {
    const { tier, label, rate, etaSeconds } = progress
    const eta = etaSeconds === null ? '' : ` · ETA ${formatEtaSeconds(etaSeconds)}`
    return { text: `AOT: indexing tier ${tier}/4 · ${label ?? ''} · ${rate} f/s${eta}`, tone: 'busy' }
  }
  if (progress) {
    const { files, rate, percent, etaSeconds } = progress
    const percentText = percent === null ? '' : ` ${percent}%`
    // This shorter form keeps plain seconds, so 75 reads `~75s` and not `1m 15s`.
    const eta = etaSeconds === null ? '' : ` ~${etaSeconds}s`
    return { text: `AOT: indexing ${files} files (${rate}/s${percentText}${eta})`, tone: 'busy' }
  }
  if (indexing) return { text: 'AOT: indexing...', tone: 'busy' }
  // A failure counts as `no index` only while nothing is ready. With a usable index the same
  // failure reads `index incomplete`.
  if (!ready)
    return failure ? { text: 'AOT: no index', tone: 'err' } : { text: 'AOT: starting...', tone: 'dim' }
  if (failure) return { text: 'AOT: index incomplete', tone: 'err' }
  const origin = cached ? 'cache' : 'full'
  return { text: `AOT: ${formatCount(elements)} el / ${formatCount(methods)} m (${origin})`, tone: 'ok' }
}

function languageServerText(lsp: StatusSnapshot['lsp']): StatusText {
  switch (lsp.state) {
    case 'connected': {
      // A connected server without its parser is reported as an error, so this must come before
      // the normal text.
      if (lsp.languageFeatures === 'degraded-no-binding')
        return { text: 'LSP: degraded (X++ parser off — start without XPP_PARSER_DISABLE)', tone: 'err' }
      // Null means that it is not yet known whether the database is attached.
      const database = lsp.dbAttached === null ? '…' : lsp.dbAttached ? 'db' : 'no-db'
      return { text: `LSP: connected (${database})`, tone: 'ok' }
    }
    case 'attaching': {
      const retry = lsp.retryCount > 0 ? ` retry ${lsp.retryCount}` : ''
      return { text: `LSP: attaching${retry}...`, tone: 'busy' }
    }
    // Any state other than the two above is shown as down.
    default:
      return { text: 'LSP: down', tone: 'err' }
  }
}

function compilerText({ building, xppcPath, lastCompile }: StatusSnapshot['compile']): StatusText {
  // A running build hides the previous result, and also a missing compiler path.
  if (building) return { text: `xppc: building ${building}...`, tone: 'busy' }
  if (!xppcPath) return { text: 'xppc: not found', tone: 'dim' }
  if (!lastCompile) return { text: 'xppc: ready', tone: 'ok' }
  const { module, errors, warnings, durationMs, unsuccessful } = lastCompile
  const seconds = Math.round(durationMs / 1000)
  // A compile can fail without counting an error, so `unsuccessful` alone is enough for `err`.
  return {
    text: `xppc: ${module} ${errors}e/${warnings}w ${seconds}s`,
    tone: errors > 0 || unsuccessful ? 'err' : 'ok',
  }
}

function aosText({ baseUrl, reachable }: StatusSnapshot['aos']): StatusText {
  if (!baseUrl) return { text: 'AOS: not configured', tone: 'dim' }
  // Null means no ping has been answered yet, which must not read as unreachable.
  if (reachable === null) return { text: 'AOS: pinging...', tone: 'dim' }
  return reachable ? { text: 'AOS: reachable', tone: 'ok' } : { text: 'AOS: unreachable', tone: 'err' }
}
