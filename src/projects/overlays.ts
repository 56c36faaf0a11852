/*
 * Gives the menus and prompts of the projects code their common look, by passing calls on to the
 * shared menu and dialog widgets with fixed ids and classes.
 */
import '../quick-open/quick-open.css'
import { showExplorerMenu } from '../explorer/explorer-menu'
import type { MenuRow } from '../widgets/context-menu'
import { confirmDialog, promptDialog } from '../widgets/dialog-prompts'

export const SEPARATOR: MenuRow = { separator: true }
export const OVERLAY_CLASSES = { overlay: 'quick-open-overlay projects-overlay', box: 'quick-open' }

/**
 * Spread first into the options of both dialogs, so a text prompt and a confirmation share one
 * overlay id and the same classes.
 */
const QUESTION = { id: 'projects-prompt-overlay', classes: OVERLAY_CLASSES }

export function showProjectsMenu(x: number, y: number, rows: MenuRow[]): void {
  showExplorerMenu(x, y, rows, 'projects-context-menu')
}

/** Resolves to the trimmed text, or to null when dismissed. For `submit`, see `promptDialog`. */
export function promptText(
  title: string,
  placeholder: string,
  value = '',
  message?: string,
  submit?: (text: string) => Promise<string | undefined>,
): Promise<string | null> {
  const input = { className: 'quick-open-input', placeholder, value }
  return promptDialog({ ...QUESTION, title, message, input, submit })
}

export function confirmAction(title: string, message: string, label: string): Promise<boolean> {
  return confirmDialog({ ...QUESTION, title, message, okButton: { label } })
}
