import '@xterm/xterm/css/xterm.css'
import { matchesChord } from '@tarn-forge/common/chord'
import { SCROLLBACK_LINES, skipUnseenLines, visibleLines } from '@tarn-forge/common/skip-unseen-lines'
import { FitAddon } from '@xterm/addon-fit'
import { Terminal } from '@xterm/xterm'
import { menuKey } from '../commands/menu-rows'

export interface Emulator {
  write(data: string, onParsed?: () => void): void
  /** Clears the screen, the scrollback and any mode that a program left on. */
  reset(): void
  /** Fits the grid to the host element and returns its size. */
  fit(): { columns: number; rows: number }
  focus(): void
  dispose(): void
}

/** The emulator yields to input and drawing only between two writes, so each write is limited to this length. */
const SLICE_LENGTH = 4096
const FULL_RESET = '\x1bc'

/** Menu shortcuts that keep working while the terminal has the focus. Other control keys go to the shell. */
const WORKBENCH_KEYS = [
  'menu:save',
  'menu:toggle-sidebar',
  'menu:toggle-output',
  'menu:toggle-chat',
  'menu:toggle-secondary',
].map(menuKey)

/** While `hasShell` returns false, Tab moves the focus as in any other view. */
export function createEmulator(
  host: HTMLElement,
  onInput: (data: string) => void,
  hasShell: () => boolean,
): Emulator {
  const terminal = new Terminal({
    fontFamily: 'Consolas, "Cascadia Mono", Menlo, monospace',
    fontSize: 13,
    cursorBlink: true,
    scrollback: SCROLLBACK_LINES,
    theme: { background: getComputedStyle(host).getPropertyValue('--terminal-surface') },
  })
  const fitAddon = new FitAddon()
  terminal.loadAddon(fitAddon)
  terminal.open(host)
  terminal.onData(onInput)
  terminal.attachCustomKeyEventHandler(isShellKey)
  // The emulator has sent the pasted text to the shell; it must not also be inserted into the hidden text area.
  terminal.textarea?.addEventListener('paste', (event) => event.preventDefault())

  // Output that arrives while earlier output is being parsed is joined, so that more of it can be skipped.
  let queued = ''
  let queuedCallbacks: (() => void)[] = []
  let isParsing = false

  return {
    write,
    // Unlike `terminal.reset`, the escape sequence takes effect after the output that is still queued.
    reset: () => write(FULL_RESET),
    fit() {
      fitAddon.fit()
      return { columns: terminal.cols, rows: terminal.rows }
    },
    focus: () => terminal.focus(),
    dispose: () => terminal.dispose(),
  }

  function write(data: string, onParsed?: () => void) {
    queued += data
    if (onParsed) queuedCallbacks.push(onParsed)
    if (!isParsing) parseQueued()
  }

  function parseQueued() {
    const output = skipUnseenLines(queued, visibleLines(terminal.rows))
    const callbacks = queuedCallbacks
    queued = ''
    queuedCallbacks = []
    isParsing = output !== ''
    const finish = () => {
      for (const callback of callbacks) callback()
      parseQueued()
    }
    for (let start = 0; start < output.length; start += SLICE_LENGTH) {
      const end = start + SLICE_LENGTH
      terminal.write(output.slice(start, end), end >= output.length ? finish : undefined)
    }
  }

  function isShellKey(event: KeyboardEvent) {
    if (event.key === 'Tab' && !hasShell()) return false
    const isCopy = matchesChord(event, 'Ctrl+C') && terminal.hasSelection()
    // The next Ctrl+C interrupts the running program again.
    if (isCopy) setTimeout(() => terminal.clearSelection())
    // The browser raises the clipboard events, which the emulator handles.
    if (isCopy || matchesChord(event, 'Ctrl+V')) return false
    return !WORKBENCH_KEYS.some((chord) => chord && matchesChord(event, chord))
  }
}
