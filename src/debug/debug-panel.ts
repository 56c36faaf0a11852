/*
 * Shows a debug session as a toolbar, a call stack and a console, and leaves running it to
 * callbacks. The phase given to `showPhase` sets the status text, enables the buttons and, unless
 * it is "paused", replaces the call stack with a note. After a stop, `showFrames` fills the stack,
 * so the phase has to come first. Clicks leave through `actions`, and chosen frames through
 * `openFrame`. The only state kept here between calls, besides the elements, is the button that
 * waits to get its focus back.
 */
import './debug-panel.css'
import continueIcon from '@vscode/codicons/src/icons/debug-continue.svg?raw'
import pauseIcon from '@vscode/codicons/src/icons/debug-pause.svg?raw'
import startIcon from '@vscode/codicons/src/icons/debug-start.svg?raw'
import stepIntoIcon from '@vscode/codicons/src/icons/debug-step-into.svg?raw'
import stepOutIcon from '@vscode/codicons/src/icons/debug-step-out.svg?raw'
import stepOverIcon from '@vscode/codicons/src/icons/debug-step-over.svg?raw'
import stopIcon from '@vscode/codicons/src/icons/debug-stop.svg?raw'
import type { DebugPhase } from '../../host/debug/channels'
import { h } from '../dom/h'
import { fileBaseName } from '../editor/file-uri'
import type { View } from '../layout/view'
import { toolButton } from '../widgets/buttons'
import { opensDocument } from '../widgets/open-row'
import { addRowKeys, keepRowFocus } from '../widgets/row-keys'
import { rowLabel } from '../widgets/row-label'
import { createToolbar } from '../widgets/toolbar'
import type { CallFrame } from './dap-messages'
import { createDebugConsole } from './debug-console'

/**
 * The methods are handed to the buttons and menus as bare functions, so an implementation can't
 * rely on `this`. They return nothing: the controller catches and reports the failures of the
 * promises behind them.
 */
export interface DebugActions {
  startDebugging(): void
  stopDebugging(): void
  continueExecution(): void
  pauseExecution(): void
  stepOver(): void
  stepInto(): void
  stepOut(): void
}

export interface DebugPanel extends View {
  showPhase(phase: DebugPhase): void
  /**
   * Expects lines of the present text, which the caller has mapped from the program's lines,
   * because a row both displays its line and opens it.
   */
  showFrames(frames: CallFrame[]): void
  /** Appends a message of its own to the console. */
  writeLine(line: string, isError?: boolean): void
  /** Appends the program's output as it is. */
  appendOutput(text: string, isError: boolean): void
  clearConsole(): void
}

const WITH_SESSION: DebugPhase[] = ['initializing', 'running', 'paused']
const WITHOUT_SESSION: DebugPhase[] = ['idle', 'terminated']
/**
 * A phase without an entry is shown by its own name, such as "paused".
 */
const STATUS_TEXTS: Partial<Record<DebugPhase, string>> = { idle: 'no session', terminated: 'session ended' }

export function createDebugPanel(
  actions: DebugActions,
  openFrame: (path: string, line: number, column: number, takesFocus: boolean) => void,
): DebugPanel {
  // Filled by `button` while the toolbar is built, so it has to be declared before it. A button
  // that is missing here would not follow the phase.
  const enabledPhases = new Map<HTMLButtonElement, DebugPhase[]>()
  const status = h('span', { className: 'debug-status', role: 'status' })
  const frameList = h('div', { className: 'debug-frames', ariaLabel: 'Call Stack' })
  const output = createDebugConsole()
  /** The button that gets the focus back once it is enabled again. */
  let pressedButton: HTMLButtonElement | undefined
  addRowKeys(frameList)

  const continueButton = button(
    'Continue',
    'Continue (F5)',
    actions.continueExecution,
    ['paused'],
    continueIcon,
  )
  const toolbar = createToolbar('Debug', [
    button(
      'Start',
      'Start a debug session (DAP adapter)',
      actions.startDebugging,
      WITHOUT_SESSION,
      startIcon,
    ),
    continueButton,
    button('Pause', 'Pause', actions.pauseExecution, ['running'], pauseIcon),
    'divider',
    button('Step Over', 'Step Over (F10)', actions.stepOver, ['paused'], stepOverIcon),
    button('Step Into', 'Step Into (F11)', actions.stepInto, ['paused'], stepIntoIcon),
    button('Step Out', 'Step Out (Shift+F11)', actions.stepOut, ['paused'], stepOutIcon),
    'divider',
    button('Stop', 'Stop the debug session', actions.stopDebugging, WITH_SESSION, stopIcon),
    status,
  ])
  const callStack = h(
    'section',
    { className: 'debug-call-stack' },
    h('h3', { className: 'section-heading' }, 'Call Stack'),
    frameList,
  )

  const element = h(
    'div',
    { className: 'debug-panel' },
    toolbar,
    h('div', { className: 'debug-panel-areas' }, callStack, output.element),
  )

  return {
    element,
    writeLine: output.writeLine,
    appendOutput: output.append,
    clearConsole: output.clear,
    showFrames: (frames) => showRows(frames.map(frameRow)),
    showPhase(phase) {
      status.textContent = STATUS_TEXTS[phase] ?? phase
      status.dataset.phase = phase
      enableButtons(phase)
      continueButton.classList.toggle('primary', phase === 'paused')
      // The old rows stay until `showFrames` replaces them, because the new frames have yet to be
      // requested from the adapter.
      if (phase === 'paused') return
      const note = WITHOUT_SESSION.includes(phase)
        ? 'Start a debug session to see the call stack.'
        : 'Running — pause or hit a breakpoint to see the call stack.'
      showRows([h('p', { className: 'empty-message' }, note)])
    },
  }

  /** A step disables its own button for a moment. The next Enter is meant for that button, not for the source. */
  function enableButtons(phase: DebugPhase) {
    // Looked up before the loop, since a disabled button can lose its focus. A button focused by a
    // mouse click usually doesn't match; the controller moves that focus to the editor.
    const focused = [...enabledPhases.keys()].find((candidate) => candidate.matches(':focus-visible'))
    for (const [candidate, phases] of enabledPhases) candidate.disabled = !phases.includes(phase)
    if (focused?.disabled) {
      pressedButton = focused
      // Lets a script focus the panel without making it a stop for the Tab key.
      element.tabIndex = -1
      element.focus()
    } else if (pressedButton?.disabled === false) {
      // If the user has moved the focus elsewhere in the meantime, it stays there. For example,
      // Enter on Step Over disables the button while the program runs, and the next "paused"
      // brings the focus back.
      if (document.activeElement === element) pressedButton.focus()
      pressedButton = undefined
      // Otherwise a click would focus the panel, and the next stop would leave the focus there.
      element.removeAttribute('tabindex')
    }
  }

  function button(label: string, title: string, onclick: () => void, phases: DebugPhase[], svg: string) {
    const element = toolButton(label, { title, onclick, icon: { svg } })
    enabledPhases.set(element, phases)
    return element
  }

  function showRows(rows: HTMLElement[]) {
    // Replacing the children removes a focused row from the document, so the swap is wrapped to
    // keep the focus in the list.
    keepRowFocus(frameList, () => frameList.replaceChildren(...rows))
  }

  function frameRow({ name, path, line, column }: CallFrame) {
    const content = [
      rowLabel(name),
      h('span', { className: 'row-detail' }, path ? `${fileBaseName(path)}:${line}` : `line ${line}`),
    ]
    // Without a path there is nothing to open, so the row is no button.
    if (!path) return h('div', { className: 'row text-dim', title: name }, ...content)
    const title = `${name}\n${path}:${line}`
    // Rows start outside the Tab order, as a deep stack would otherwise add a Tab stop for each
    // frame.
    const row = h('button', { type: 'button', className: 'row', tabIndex: -1, title }, ...content)
    return opensDocument(row, (takesFocus) => openFrame(path, line, column, takesFocus))
  }
}
