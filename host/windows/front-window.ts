import type { DesktopShell, ShellWindow } from '../shell/desktop-shell'

/** The window that a message belongs over when no page asked for it: the focused one, else the first. */
export function frontWindow(shell: Pick<DesktopShell, 'focusedWindow' | 'windows'>): ShellWindow | undefined {
  return shell.focusedWindow() ?? shell.windows()[0]
}
