import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { DebugAdapterEvent, DebugPhase } from '../../host/debug/channels'
import { bridge } from '../bridge'
import { fileUriToPath, pathToFileUri } from '../editor/file-uri'
import type { Workbench } from '../workbench/workbench'
import type { BreakpointManager } from './breakpoint-manager'
import { dapSetBreakpointsArgs, firstThreadOf, framesOf, outputOf, stoppedThreadOf } from './dap-messages'
import type { DebugActions, DebugPanel } from './debug-panel'
import { launchDebuggee } from './launch-debuggee'
import { createStopLine } from './stop-line'

const STACK_LEVELS = 50

/** Drives the host's debug session and shows it in the DEBUG panel, which the first start creates. */
export function createDebugController(
  { monaco, layout, opener }: Pick<Workbench, 'monaco' | 'layout' | 'opener'>,
  breakpoints: BreakpointManager,
): DebugActions {
  const stopLine = createStopLine(monaco)
  const starts = createLatest()
  const stops = createLatest()
  let phase: DebugPhase = 'idle'
  let pausedThread: number | undefined
  let panel: DebugPanel | undefined
  /** Covers the time between the command and the host's first push. */
  let isStarting = false
  let onInitialized: (() => void) | undefined

  const action = (run: () => Promise<unknown>) => () => void run().catch(reportUnexpected)
  const actions: DebugActions = {
    startDebugging: action(startDebugging),
    stopDebugging: action(() => bridge.debug.stop()),
    pauseExecution: action(pause),
    continueExecution: action(() => resume('continue')),
    stepOver: action(() => resume('next')),
    stepInto: action(() => resume('stepIn')),
    stepOut: action(() => resume('stepOut')),
  }

  bridge.debug.onEvent(onAdapterEvent)
  bridge.debug.onState((state) => {
    if (state.reason) panel?.write(state.reason)
    setPhase(state.phase)
  })
  breakpoints.onDidSync((uris) => void sendChangedBreakpoints(uris).catch(reportUnexpected))
  return actions

  function acceptsRequests(current = phase) {
    return current === 'running' || current === 'paused'
  }

  function setPhase(next: DebugPhase) {
    phase = next
    if (next !== 'paused') forgetStop()
    panel?.showPhase(next)
  }

  function forgetStop() {
    pausedThread = undefined
    stops.cancel()
    stopLine.clear()
  }

  function onAdapterEvent({ event, body }: DebugAdapterEvent) {
    switch (event) {
      case 'initialized':
        return onInitialized?.()
      case 'stopped':
        pausedThread = stoppedThreadOf(body)
        setPhase('paused')
        return void showStop(pausedThread).catch(reportUnexpected)
      case 'continued':
      case 'terminated':
      case 'exited':
        return forgetStop()
      case 'output': {
        const output = outputOf(body)
        if (output) panel?.write(output.text, output.isError)
      }
    }
  }

  async function startDebugging() {
    if (isStarting || phase === 'initializing' || acceptsRequests()) return
    const isCurrent = starts.begin()
    const initialized = new Promise<void>((resolve) => {
      onInitialized = resolve
    })
    isStarting = true
    const hasStarted = await startAdapter().finally(() => {
      isStarting = false
    })
    if (!hasStarted) return
    await launchDebuggee({
      initialized,
      files: () => Object.keys(breakpoints.snapshot().files),
      sendBreakpoints,
      request: (command) => bridge.debug.request(command, {}),
      isSessionOpen: () => isCurrent() && acceptsRequests(),
      onLaunchFailure: (reason) => isCurrent() && writeError(`launch failed: ${reason}`),
    })
  }

  async function startAdapter() {
    panel ??= await addPanel()
    layout.showPanelTab('debug')
    panel.clearConsole()
    panel.write('Starting debug session…')
    await breakpoints.ensureLoaded()
    const result = await bridge.debug.start(null)
    if (!result.ok) writeError(`Cannot start debugging: ${result.reason}`)
    return result.ok
  }

  async function addPanel() {
    const { createDebugPanel } = await import('./debug-panel')
    const created = createDebugPanel(actions, (path, line, column) => {
      opener.openLocation(pathToFileUri(path), line, column).catch(reportUnexpected)
    })
    created.showPhase(phase)
    layout.registerPanelTab('debug', 'DEBUG', created)
    return created
  }

  async function sendChangedBreakpoints(uris: string[]) {
    // A window that was opened during a session has not been told the phase yet.
    const current = phase === 'idle' ? (await bridge.debug.state()).state.phase : phase
    if (acceptsRequests(current)) await Promise.all(uris.map(sendBreakpoints))
  }

  async function sendBreakpoints(uri: string) {
    const path = fileUriToPath(uri)
    if (path === null) return
    const args = dapSetBreakpointsArgs(path, breakpoints.listFor(uri))
    const result = await bridge.debug.request('setBreakpoints', args)
    if (!result.ok) writeError(`setBreakpoints ${path}: ${result.reason}`)
  }

  async function resume(command: string) {
    if (pausedThread === undefined) return
    // Otherwise the program would run past a breakpoint that was set a moment ago.
    breakpoints.flushSync()
    await bridge.debug.request(command, { threadId: pausedThread })
  }

  async function pause() {
    const threads = await bridge.debug.request('threads', {})
    if (phase !== 'running') return
    const result = await bridge.debug.request('pause', {
      threadId: firstThreadOf(threads.ok && threads.body),
    })
    if (!result.ok && acceptsRequests()) writeError(`pause failed: ${result.reason}`)
  }

  async function showStop(threadId: number) {
    if (!panel) return
    const isCurrent = stops.begin()
    const result = await bridge.debug.request('stackTrace', { threadId, startFrame: 0, levels: STACK_LEVELS })
    if (!isCurrent()) return
    // A fast step goes from one stop to the next without a phase in between that would clear the mark.
    stopLine.clear()
    if (!result.ok) return writeError(`stackTrace failed: ${result.reason}`)
    const frames = framesOf(result.body)
    panel.showFrames(frames)
    const [top] = frames
    if (!top?.path) return
    const uri = pathToFileUri(top.path)
    await opener.openLocation(uri, top.line, top.column)
    if (isCurrent()) stopLine.show(uri, top.line)
  }

  function writeError(text: string) {
    panel?.write(text, true)
  }
}
