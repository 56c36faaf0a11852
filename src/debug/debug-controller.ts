import { matchesChord } from '@tarn-forge/common/chord'
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { listNames } from '@tarn-forge/common/truncate'
import type { DebugAdapterEvent, DebugPhase, DebugStateSnapshot } from '../../host/debug/channels'
import { bridge } from '../bridge'
import { pageKeys } from '../commands/shortcut-table'
import { listen } from '../dom/listen'
import { hasTypedSince } from '../dom/typing'
import { fileBaseName, fileUriToPath, languageIdForFile, pathToFileUri } from '../editor/file-uri'
import { askAboutChanges } from '../files/saving'
import { withoutUnopened } from '../language/unopened-environment'
import { showToast } from '../toast/toast'
import { isDialogOpen } from '../widgets/dialog-frame'
import { followState } from '../workbench/follow-state'
import type { Workbench } from '../workbench/workbench'
import type { BreakpointManager } from './breakpoint-manager'
import {
  type CallFrame,
  DEFAULT_THREAD_ID,
  exceptionOf,
  firstThreadOf,
  framesOf,
  outputOf,
  stoppedThreadOf,
} from './dap-messages'
import type { DebugActions, DebugPanel } from './debug-panel'
import { createStopLine } from './stop-line'

const STACK_LEVELS = 50

/** Drives the host's debug session and shows it in the DEBUG panel, which the first session creates. */
export function createDebugController(
  {
    monaco,
    layout,
    opener,
    editorGroups,
    saving,
    movedLines,
  }: Pick<Workbench, 'monaco' | 'layout' | 'opener' | 'editorGroups' | 'saving' | 'movedLines'>,
  breakpoints: BreakpointManager,
): DebugActions {
  const stopLine = createStopLine(monaco)
  const stops = createLatest()
  let phase: DebugPhase = 'idle'
  let pausedThread: number | undefined
  /** The program goes on running as it was built, also after edits and saves. */
  let program = movedLines.rememberSaved()
  let panel: DebugPanel | undefined
  let panelCreation: Promise<DebugPanel> | undefined
  /** Covers the time between the command and the host's first push. */
  let isStarting = false
  /** Whether a stop opens its file here, instead of pulling the user of another window out of theirs. */
  let isFollowing = false
  let lastCommandAt = 0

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

  // The page sees the key before the menu, where it starts a build.
  let isSessionKey = false
  listen(window, 'keydown', (event) => {
    if (event.defaultPrevented || !matchesChord(event, pageKeys.continueDebugging)) return
    // A key that is held down must not start a build once the session has ended.
    if (!event.repeat) isSessionKey = isStarting || isSessionOpen()
    if (!isSessionKey) return
    event.preventDefault()
    if (!event.repeat) actions.continueExecution()
  })
  bridge.debug.onEvent(onAdapterEvent)
  const readState = async () => (await bridge.debug.state()).state
  followState(readState, bridge.debug.onState, (state, isNews) => {
    if (isNews) onState(state)
    else joinSession(state).catch(reportUnexpected)
  }).catch(reportUnexpected)
  return actions

  /** A reloaded page, or a new window, takes control of the session that is already running. */
  async function joinSession(state: DebugStateSnapshot) {
    if (!isSessionOpen(state.phase)) return
    joinProgram()
    isFollowing = true
    setPhase(state.phase)
    await ensurePanel()
    layout.showPanelTab('debug')
    if (phase !== 'paused') return
    pausedThread ??= state.threadId ?? DEFAULT_THREAD_ID
    await showStop(pausedThread)
  }

  function onState(state: DebugStateSnapshot) {
    // The start that failed here reports the same reason itself.
    if (state.reason && !isStarting) panel?.writeLine(state.reason)
    setPhase(state.phase)
    if (state.phase === 'initializing') {
      isFollowing = isStarting
      if (!isStarting) joinProgram()
    }
    if (isSessionOpen()) ensurePanel().catch(reportUnexpected)
  }

  function joinProgram() {
    program = movedLines.rememberSaved()
    breakpoints.setProgram(program)
  }

  function isSessionOpen(current = phase) {
    return current === 'initializing' || acceptsRequests(current)
  }

  function acceptsRequests(current = phase) {
    return current === 'running' || current === 'paused'
  }

  function setPhase(next: DebugPhase) {
    phase = next
    if (next !== 'paused') forgetStop()
    panel?.showPhase(next)
    // A button that was clicked loses the focus when it is disabled.
    if (document.activeElement?.matches(':disabled')) editorGroups.activeEditor().focus()
  }

  function forgetStop() {
    pausedThread = undefined
    stops.cancel()
    stopLine.clear()
  }

  function onAdapterEvent({ event, body }: DebugAdapterEvent) {
    switch (event) {
      case 'stopped': {
        const exception = exceptionOf(body)
        if (exception) writeError(`Stopped by an exception: ${exception}`)
        pausedThread = stoppedThreadOf(body)
        setPhase('paused')
        return void showStop(pausedThread).catch(reportUnexpected)
      }
      case 'continued':
      case 'terminated':
      case 'exited':
        return forgetStop()
      case 'output': {
        const output = outputOf(body)
        if (output) panel?.appendOutput(output.text, output.isError)
      }
    }
  }

  async function startDebugging() {
    if (isStarting || isSessionOpen()) return
    isStarting = true
    lastCommandAt = performance.now()
    await startSession().finally(() => {
      isStarting = false
    })
  }

  async function startSession() {
    if (!(await mayStart())) return
    const shown = await ensurePanel()
    layout.showPanelTab('debug')
    shown.clearConsole()
    shown.writeLine('Starting debug session…')
    const unsaved = await unsavedFiles()
    if (unsaved.length > 0)
      shown.writeLine(`The program runs without the unsaved changes of ${listNames(unsaved)}.`)
    program = movedLines.rememberSaved()
    await breakpoints.syncFor(program)
    // Comparing the packages with their sources can take seconds.
    bridge.debug
      .unbuilt()
      .then((unbuilt) => unbuilt && shown.writeLine(`The program runs ${unbuilt}.`), reportUnexpected)
    const result = await bridge.debug.start(null, true)
    if (!result.ok) writeError(`Cannot start debugging: ${result.reason}`)
  }

  /** Asks whether to save first: the program is debugged with the files on disk. */
  async function mayStart() {
    const unsaved = await unsavedFiles()
    if (unsaved.length === 0) return true
    const answer = await askAboutChanges(
      listNames(unsaved),
      "The program can stop at other statements than the editor shows if you don't save them.",
    )
    if (answer !== 'save') return answer === 'discard'
    await saving.saveFiles(true)
    // A failed save has told the user why.
    if ((await saving.unsavedPaths()).length > 0) return false
    if ((await unsavedFiles()).length > 0) await bridge.debug.save()
    return true
  }

  /** Returns the names of the program's files that have unsaved changes in any window. */
  async function unsavedFiles() {
    const uris = await bridge.debug.unsaved().catch((error: unknown): string[] => {
      reportUnexpected(error)
      return []
    })
    // The program doesn't have the elements of other environments.
    const others = await withoutUnopened(uris.map((uri) => ({ uri })))
    const paths = [...(await saving.unsavedPaths()), ...others.flatMap(({ uri }) => fileUriToPath(uri) ?? [])]
    return [...new Set(paths)].map(fileBaseName)
  }

  function ensurePanel() {
    panelCreation ??= addPanel()
    return panelCreation
  }

  async function addPanel() {
    const { createDebugPanel } = await import('./debug-panel')
    const created = createDebugPanel(actions, (path, line, column, takesFocus) => {
      opener.openLocation(pathToFileUri(path), line, column, takesFocus).catch(reportUnexpected)
    })
    created.showPhase(phase)
    panel = created
    layout.registerPanelTab('debug', 'DEBUG', created)
    return created
  }

  async function resume(command: string) {
    if (pausedThread === undefined) return
    isFollowing = true
    lastCommandAt = performance.now()
    // Otherwise the program would run past a breakpoint that was set a moment ago.
    breakpoints.flushSync()
    await bridge.debug.request(command, { threadId: pausedThread })
  }

  async function pause() {
    isFollowing = true
    lastCommandAt = performance.now()
    const threads = await bridge.debug.request('threads', {})
    if (phase !== 'running') return
    const result = await bridge.debug.request('pause', {
      threadId: firstThreadOf(threads.ok && threads.body),
    })
    if (!result.ok && acceptsRequests()) writeError(`pause failed: ${result.reason}`)
  }

  async function showStop(threadId: number) {
    const isCurrent = stops.begin()
    const { showFrames } = await ensurePanel()
    if (!isCurrent()) return
    const result = await bridge.debug.request('stackTrace', { threadId, startFrame: 0, levels: STACK_LEVELS })
    if (!isCurrent()) return
    // A fast step goes from one stop to the next without a phase in between that would clear the mark.
    stopLine.clear()
    if (!result.ok) return writeError(`stackTrace failed: ${result.reason}`)
    const frames = await Promise.all(framesOf(result.body).map(withDocumentPath))
    if (!isCurrent()) return
    showFrames(
      frames.map((frame) =>
        frame.path ? { ...frame, line: program.toPresent(pathToFileUri(frame.path), frame) } : frame,
      ),
    )
    const shown = await firstWithSource(frames)
    if (!shown || !isCurrent()) return
    const uri = pathToFileUri(shown.path)
    const line = program.toPresent(uri, shown)
    // What is typed next would end up in the file that it opens.
    if (hasTypedSince(lastCommandAt) && document.hasFocus())
      showToast(`stopped in ${fileBaseName(uri)}, line ${line}`)
    else if (isFollowing) {
      await opener.openLocation(uri, line, shown.column, false)
      if (isCurrent() && isFocusFree()) editorGroups.activeEditor().focus()
    }
    if (isCurrent()) stopLine.show(uri, line)
  }

  /** The adapter can name the file of a linked package by the link's target. */
  async function withDocumentPath(frame: CallFrame): Promise<CallFrame> {
    // The runtime's own files are in no package, and at each step the search for them would list all packages.
    if (!frame.path || languageIdForFile(frame.path) === 'plaintext') return frame
    return { ...frame, path: await opener.documentPath(frame.path) }
  }

  function writeError(text: string) {
    panel?.writeLine(text, true)
  }
}

/** The program often pauses in the runtime's own code, whose files aren't on this machine. */
async function firstWithSource(frames: CallFrame[]) {
  for (const { path, line, column } of frames) {
    const exists =
      path !== undefined &&
      (await bridge.files.read(path).then(
        () => true,
        () => false,
      ))
    if (exists) return { path, line, column }
  }
  return undefined
}

/** False while keys are meant for a dialog, a field, or a button or row that was reached by keyboard. */
function isFocusFree(): boolean {
  // A click beside the controls of a panel tab focuses the tab, whose focus is "visible" after the next key.
  const inUse = ':focus-visible:not([role="tabpanel"]), input, select'
  return !isDialogOpen() && !document.activeElement?.matches(inUse)
}
