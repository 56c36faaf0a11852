/*
 * Exercises the terminal and the chat through both their bridges and their rendered elements. The
 * terminal probe opens the view with a key press, types an echo command and looks for its output
 * in the rows. The chat probe measures the header, switches Auto mode on and off, handles sessions
 * and sends a live prompt if a key source is reported. Both turn errors into the record's
 * `detail`, so that the fields gathered so far still reach the host.
 */
import { messageOf } from '@tarn-forge/common/ipc-result'
import type { Probe } from '../probe-types'
import type { ChatRecord, PromptResult, TerminalChatProbes, TerminalRecord } from '../records/terminal-chat'
import { byId, queryAll, waitFor } from './page-access'
import { activePanelTab } from './workbench-access'

const MARKER = 'UXV4_OK'
const SESSION_TIMEOUT_MS = 20_000
/** One for each attempt: a slow shell can drop input that arrives before its prompt. */
const ECHO_TIMEOUTS_MS = [20_000, 15_000]
const CHAT_VIEW_TIMEOUT_MS = 10_000
const PROMPT_TIMEOUT_MS = 45_000
const MIN_HEADER_BUTTONS = 3
const TOLERANCE_PIXELS = 1

export const terminalProbe: Probe<TerminalChatProbes['terminalProbe']> = async () => {
  const tabPresent = queryAll('#dock-bottom .panel-tab').some((tab) => tab.textContent === 'TERMINAL')
  const outcome = await echoRoundTrip().catch((error) => ({ detail: messageOf(error) }))
  // The outcome comes last, so its fields replace the defaults: `{ echoed: true }` changes only
  // that field, while a caught error changes only `detail`.
  return { tabPresent, skipped: false, echoed: false, detail: '', ...outcome }
}

/** Leaves Auto mode off and a new session as the current one. */
export const chatProbe: Probe<TerminalChatProbes['chatProbe']> = async () => {
  // Filled in step by step, so if a later call throws, the fields set before it are still
  // returned.
  const record: Partial<ChatRecord> = { keySource: null, promptResult: null, detail: '' }
  try {
    const { chat } = window.tarnForge
    record.keySource = (await chat.state()).keySource
    // The view is loaded on first use.
    await waitFor(() => byId('chat-view'), CHAT_VIEW_TIMEOUT_MS)
    record.tabActive = activePanelTab()
    Object.assign(record, measureChatHeader())
    record.autoRoundTrip = await autoModeRoundTrip()

    await chat.newSession()
    const sessions = await chat.listSessions()
    record.sessionsShape =
      Array.isArray(sessions) &&
      sessions.every(({ id, title, createdAt, updatedAt }) =>
        [id, title, createdAt, updatedAt].every((value) => typeof value === 'string'),
      )
    record.bogusLoadRejected = (await chat.loadSession('nope')).ok === false
    if (record.keySource !== null) record.promptResult = await sendLivePrompt()
  } catch (error) {
    record.detail = messageOf(error)
  }
  return record
}

async function echoRoundTrip(): Promise<Partial<TerminalRecord>> {
  const { term } = window.tarnForge
  if (!term) return { skipped: true, detail: 'no term bridge' }
  // Finds out whether a terminal can be created at all before the view is involved. A failure here
  // counts as skipped, not as a missing echo.
  const throwaway = await term.create({})
  if (!throwaway.ok || typeof throwaway.sessionId !== 'string')
    return { skipped: true, detail: 'pseudo-terminal module unavailable' }
  await term.dispose(throwaway.sessionId)

  let viewSession: string | undefined
  let output = ''
  // Subscribed before the key press, because the view's session is known only from its first
  // output. The first id other than the disposed one is taken, and data of further sessions is
  // ignored.
  const unsubscribe = term.onData((sessionId, data) => {
    // The disposed session's last output may still be on its way.
    if (sessionId === throwaway.sessionId) return
    viewSession ??= sessionId
    if (sessionId === viewSession) output += data
  })
  try {
    const key = { key: '`', code: 'Backquote', ctrlKey: true, bubbles: true, cancelable: true }
    window.dispatchEvent(new KeyboardEvent('keydown', key))
    const sessionId = await waitFor(() => viewSession, SESSION_TIMEOUT_MS)
    if (!sessionId) return { detail: 'no session output within 20s' }
    for (const timeoutMs of ECHO_TIMEOUTS_MS) {
      await term.write(sessionId, `echo ${MARKER}\r`)
      if (await waitFor(isMarkerRendered, timeoutMs)) return { echoed: true }
    }
    // Removes the typed command, so a marker that remains came from running it. From `echo
    // UXV4_OK`, a line break and `UXV4_OK`, the last part survives; the typed line alone leaves no
    // marker.
    const arrived = output.replaceAll(`echo ${MARKER}`, '').includes(MARKER)
    return { detail: arrived ? 'pty data arrived but not rendered in terminal rows' : 'no echo from the pty' }
  } finally {
    unsubscribe()
    // The id is set only if output arrived, so without any there is no session to dispose of here.
    if (viewSession) await term.dispose(viewSession)
  }
}

/** The typed command contains the marker too, so only a row with nothing else proves that the shell ran it. */
function isMarkerRendered() {
  return queryAll('.terminal-host .xterm-rows > div').some((row) => row.textContent?.trim() === MARKER)
}

function measureChatHeader(): Pick<ChatRecord, 'buttons' | 'headerOk'> {
  const view = byId('chat-view')
  const header = view?.querySelector('.chat-view-header')
  if (!view || !header) throw new Error('the chat view or its header is missing')
  const bounds = view.getBoundingClientRect()
  const buttons = queryAll('button', header).map((button) => ({
    label: button.textContent?.trim() ?? '',
    inside: isVisibleWithin(button.getBoundingClientRect(), bounds),
  }))
  const headerOk =
    buttons.length >= MIN_HEADER_BUTTONS &&
    buttons.every(({ inside }) => inside) &&
    header.getBoundingClientRect().right <= bounds.right + TOLERANCE_PIXELS
  return { buttons, headerOk }
}

/**
 * The overflow is the largest distance by which `inner` passes a side of `outer`, and is negative
 * if it lies wholly inside. With an outer right edge at 300, an inner one at 300.6 passes and one
 * at 302 fails. An element without a size is rejected first, since a hidden button could otherwise
 * count as inside.
 */
function isVisibleWithin(inner: DOMRect, outer: DOMRect) {
  const overflow = Math.max(
    outer.left - inner.left,
    outer.top - inner.top,
    inner.right - outer.right,
    inner.bottom - outer.bottom,
  )
  return inner.width > 0 && inner.height > 0 && overflow <= TOLERANCE_PIXELS
}

async function autoModeRoundTrip() {
  const { chat } = window.tarnForge
  let enabled: boolean
  try {
    await chat.setAutoApprove(true)
    enabled = (await chat.state()).autoApprove
  } finally {
    // Runs even if switching on or reading the state fails, so that the live prompt and later
    // checks do not run with approval left on.
    await chat.setAutoApprove(false)
  }
  return enabled === true && (await chat.state()).autoApprove === false
}

async function sendLivePrompt(): Promise<PromptResult> {
  const { chat } = window.tarnForge
  let result: PromptResult | undefined
  // Subscribed before sending, so that a quick reply is not missed. `??=` keeps the first outcome:
  // an error that follows `done` changes nothing.
  const unsubscribe = chat.onStream(({ type }) => {
    if (type === 'done') result ??= 'done'
    if (type === 'error') result ??= 'stream-error'
  })
  // The request responds only when the turn has ended, so awaiting it would defeat the timeout.
  chat.send([{ role: 'user', content: `Reply with exactly: ${MARKER}` }]).catch(() => {
    result ??= 'stream-error'
  })
  return (await waitFor(() => result, PROMPT_TIMEOUT_MS).finally(unsubscribe)) ?? 'timeout'
}
