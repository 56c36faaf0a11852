import { type Dialog, type FrameOptions, openDialogFrame } from './dialog-frame'
import { confirmDiscard } from './dialog-prompts'

export interface DialogOptions extends Omit<FrameOptions, 'canClose'> {
  /** By default, the user is asked whether to discard what has been entered. */
  canClose?: FrameOptions['canClose']
}

/** Opens a dialog (see `openDialogFrame`) that never closes without asking once the user has entered something. */
export function openModalDialog(options: DialogOptions): Dialog {
  const dialog = openDialogFrame({ ...options, canClose: options.canClose ?? mayDiscard })
  return dialog

  function mayDiscard(hasUnsentEntries: boolean) {
    return !hasUnsentEntries || confirmDiscard(`Discard your entries in ${dialog.parts.title.textContent}?`)
  }
}
