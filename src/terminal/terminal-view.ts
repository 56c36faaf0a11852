/*
 * Connects one shell session of the host with an emulator, and keeps the toolbar, the overlay and
 * the focus in step with its state. A start ends the previous session and asks for a new one; the
 * reply leads to running, idle or unavailable, and a later exit to exited. Input and pushes that
 * come in between are held until the reply has settled the session's id. Output goes through
 * `forOwnSession` to the emulator and is acknowledged once it has been parsed.
 */
import './terminal-view.css'
import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { PTY_MODULE } from '@tarn-forge/common/pty-module'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import restartSvg from '@vscode/codicons/src/icons/debug-restart.svg?raw'
import trashSvg from '@vscode/codicons/src/icons/trash.svg?raw'
import { bridge } from '../bridge'
import { addLostByReload } from '../commands/lost-by-reload'
import { h } from '../dom/h'
import type { View } from '../layout/view'
import { iconButton, toolButton } from '../widgets/buttons'
import { actionSelect } from '../widgets/fields'
import { createToolbar } from '../widgets/toolbar'
import { createEmulator, type Emulator } from './emulator'

/** "unavailable" is final: the native module can't be loaded. */
type ViewState = 'idle' | 'starting' | 'running' | 'exited' | 'unavailable'

const terminalUnavailableText = `Terminal unavailable — ${PTY_MODULE} native binding not built on this machine.`
/** A smaller host element means that the panel is hidden. */
const MIN_VISIBLE_PIXELS = 2

/** The TERMINAL panel. It shows one session at a time, and starts one when it becomes visible. */
export async function createTerminalView(): Promise<View> {
  const { term } = bridge
  const profiles = await term.profiles().catch((error) => {
    reportUnexpected(error)
    return []
  })

  let state: ViewState = 'idle'
  // Made by the first start, reused by restarts and removed by Kill Terminal.
  let emulator: Emulator | undefined
  // Set only while this view has a live shell. An exit clears it, so later keys are dropped and
  // nothing is disposed of twice.
  let sessionId: string | undefined
  /** Typed while the shell is starting. */
  let pendingInput = ''
  let wasVisible = false
  /** Pushes that arrive while a session is starting, possibly before its id is known. */
  const deferredPushes: (() => void)[] = []

  const profileSelect = actionSelect(
    profiles.map(({ id, label }) => ({ value: id, label })),
    {
      title: 'Terminal profile',
      ariaLabel: 'Terminal profile',
      // While the view is idle, the choice just waits for the next start.
      onchange: () => hasOutput() && startForUser(),
    },
  )
  const restartButton = iconButton({ svg: restartSvg }, 'Restart Terminal', { onclick: startForUser })
  const killButton = iconButton({ svg: trashSvg }, 'Kill Terminal', { onclick: kill })
  const newButton = toolButton('+ New Terminal', { onclick: startForUser })
  const label = h('p', { className: 'note', role: 'status' })
  const overlay = h('div', { className: 'terminal-overlay' }, label, newButton)
  const host = h('div', { className: 'terminal-host' })
  const element = h(
    'div',
    { id: 'terminal-view', className: 'terminal-view', tabIndex: -1 },
    createToolbar('Terminal', [profileSelect, restartButton, killButton]),
    h('div', { className: 'terminal-area' }, host, overlay),
  )

  term.onData((id, data) => forOwnSession(id, () => emulator?.write(data, () => term.acknowledge(id))))
  term.onExit((id, exitCode) =>
    forOwnSession(id, () => {
      sessionId = undefined
      emulator?.write(`\r\n\x1b[2m[process exited with code ${exitCode}]\x1b[0m\r\n`)
      setState('exited')
    }),
  )
  new ResizeObserver(() => {
    // A start fits the grid itself, so a resize that triggers one needs no second fit.
    if (!startIfAppeared()) fit()
  }).observe(host)

  addLostByReload(() => sessionId !== undefined && 'the terminal with what runs in it')
  setState('idle')
  return { element, focus }

  function focus() {
    // This comes first because a start creates the emulator before it returns, so the focus can go
    // there instead of to the button.
    startIfAppeared()
    if (state === 'idle') newButton.focus()
    else emulator?.focus()
  }

  /** After Kill Terminal, a resize must not start a new session. */
  function startIfAppeared() {
    const hasAppeared = isVisible() && !wasVisible
    // Updated even when nothing starts, so that only a change from hidden to visible counts as
    // appearing.
    wasVisible = isVisible()
    if (!hasAppeared || state !== 'idle') return false
    start()
    return true
  }

  function startForUser() {
    start()
    focus()
  }

  function setState(next: ViewState, message = 'No active terminal session') {
    state = next
    element.dataset.state = state
    overlay.hidden = state !== 'idle' && state !== 'unavailable'
    // Hidden by visibility, the host element keeps its size. If it lost its size, showing it again
    // would look like the panel appearing.
    host.style.visibility = overlay.hidden ? '' : 'hidden'
    label.textContent = message
    newButton.hidden = state !== 'idle'
    // After an exit the button stays enabled, to clear away the old output.
    killButton.disabled = !hasOutput()
    restartButton.disabled = profileSelect.disabled = state === 'starting' || state === 'unavailable'
  }

  function hasOutput() {
    return state === 'running' || state === 'exited'
  }

  function isVisible() {
    return Math.min(host.clientWidth, host.clientHeight) >= MIN_VISIBLE_PIXELS
  }

  function start() {
    // A second request during a start is ignored, so two sessions can't compete for the one id.
    if (state !== 'starting') startSession().catch(reportUnexpected)
  }

  async function startSession() {
    // Comes before everything else: from here on, typed input and pushes are held back.
    setState('starting')
    disposeSession()
    emulator ??= createEmulator(host, sendInput, () => sessionId !== undefined)
    emulator.reset()
    // Sizes the grid for the coming output. No id is set yet, so the host is told the size only by
    // the second call, after the reply.
    fit()

    // A call that throws becomes a refusal, so both kinds of failure take the same path below.
    const result = await term
      .create({ profileId: profileSelect.value || undefined })
      .catch((error) => refuse(messageOf(error)))
    if (result.ok) {
      sessionId = result.sessionId
      setState('running')
      fit()
      // Must follow the new id and state, or the text would be queued again or dropped. Empty
      // input sends nothing.
      sendInput(pendingInput)
    } else {
      // Read before `setState` hides the host element, which would take the focus from it.
      const hadFocus = host.contains(document.activeElement)
      if (result.code === 'no-pty') setState('unavailable', terminalUnavailableText)
      else setState('idle', `Terminal failed to start — ${result.reason ?? 'unknown error'}`)
      // The next words would otherwise reach the open source file.
      if (hadFocus) (newButton.hidden ? element : newButton).focus()
    }
    pendingInput = ''
    // The state has changed, so each push is now checked against the id: those of this session run
    // and the rest are dropped. After a refusal there is no id, and none run.
    for (const handlePush of deferredPushes.splice(0)) handlePush()
  }

  function sendInput(data: string) {
    if (state === 'starting') pendingInput += data
    else if (sessionId && data) term.write(sessionId, data).catch(reportUnexpected)
  }

  // Its button is disabled during a start, so no reply is pending here. Dropping the emulator also
  // drops its text; the next start makes a new one.
  function kill() {
    disposeSession()
    emulator?.dispose()
    emulator = undefined
    setState('idle')
    newButton.focus()
  }

  function disposeSession() {
    if (sessionId) term.dispose(sessionId).catch(reportUnexpected)
    sessionId = undefined
  }

  function fit() {
    // A hidden panel has no size worth fitting to, so the grid keeps its last one.
    if (!emulator || !isVisible()) return
    const { columns, rows } = emulator.fit()
    if (sessionId) term.resize(sessionId, columns, rows).catch(reportUnexpected)
  }

  /** Every window receives the pushes of all sessions. */
  function forOwnSession(id: string, handlePush: () => void) {
    // Wrapped in a second call, so that the id is compared when the push is replayed, not now
    // while it may be unknown.
    if (state === 'starting') deferredPushes.push(() => forOwnSession(id, handlePush))
    else if (id === sessionId) handlePush()
  }
}
