import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { DesktopShell, FileDialogOptions, ShellWindow } from './desktop-shell'
import { checkChoice, firstPlace, listFolder, type Purpose } from './file-choice'
import type { DialogMessage, ShellMessage } from './overlay-messages'
import type { BrowserWindow } from './shell-window'

interface Dialogs
  extends Pick<DesktopShell, 'showMessage' | 'chooseFile' | 'chooseFolder' | 'chooseSavePath'> {
  /** Lets dialogs appear in a window, again too after its page was loaded anew. */
  serve(window: BrowserWindow): void
}

interface OpenDialog {
  window: BrowserWindow
  look: ShellMessage
  receive(message: DialogMessage): void | Promise<void>
  /** The window went away with the dialog. */
  abandon(): void
}

export function createDialogs(browserWindow: (window: ShellWindow) => BrowserWindow | undefined): Dialogs {
  const open = new Map<number, OpenDialog>()
  let lastNumber = 0
  /** Where the next dialog starts when its caller names no place. */
  let lastFolder: string | undefined

  /** Shows a dialog and answers what `receive` settles on; `without` is the answer when nobody can be asked. */
  function show<T>(
    over: ShellWindow,
    without: T,
    look: (dialog: number) => ShellMessage,
    receive: (
      message: DialogMessage,
      answer: (value: T) => void,
      tell: BrowserWindow['tellOverlay'],
    ) => void | Promise<void>,
  ): Promise<T> {
    const window = browserWindow(over)
    if (!window) return Promise.resolve(without)
    return new Promise((resolve) => {
      const dialog = ++lastNumber
      const settle = (value: T) => {
        open.delete(dialog)
        window.tellOverlay({ kind: 'close-dialog', dialog })
        resolve(value)
      }
      open.set(dialog, {
        window,
        look: look(dialog),
        receive: (message) => receive(message, settle, window.tellOverlay),
        abandon: () => settle(without),
      })
      window.tellOverlay(look(dialog))
      window.show()
      window.focus()
    })
  }

  async function choosePath(purpose: Purpose, options: FileDialogOptions, over: ShellWindow) {
    const place = await firstPlace(purpose, options.defaultPath, lastFolder)
    const filters = options.filters ?? []
    return show<string | null>(
      over,
      null,
      (dialog) => ({
        kind: 'file-dialog',
        dialog,
        options: { purpose, title: options.title, filters, ...place },
      }),
      async (message, answer, tell) => {
        const { dialog } = message
        if (message.kind === 'dismissed') answer(null)
        if (message.kind === 'folder-wanted') {
          const { folder } = message
          tell({ kind: 'folder-listed', dialog, folder, ...(await listFolder(folder)) })
        }
        if (message.kind === 'path-chosen') {
          const choice = await checkChoice(purpose, message.path, message.replace)
          if ('reason' in choice) return tell({ kind: 'path-refused', dialog, ...choice })
          lastFolder = choice.folder
          answer(choice.path)
        }
      },
    )
  }

  return {
    showMessage(options, over) {
      const closed = options.cancelButton ?? options.buttons.length - 1
      return show(
        over,
        closed,
        (dialog) => ({ kind: 'message-box', dialog, options }),
        (message, answer) => {
          if (message.kind === 'button-pressed') answer(message.button)
          if (message.kind === 'dismissed') answer(closed)
        },
      )
    },
    chooseFile: (options, over) => choosePath('open', options, over),
    chooseFolder: (options, over) => choosePath('folder', options, over),
    chooseSavePath: (options, over) => choosePath('save', options, over),
    serve(window) {
      const here = () => [...open.values()].filter((dialog) => dialog.window === window)
      window.onOverlayReady(() => {
        for (const { look } of here()) window.tellOverlay(look)
      })
      window.onOverlayMessage((message) => {
        if (!('dialog' in message)) return
        const asked = here().find(({ look }) => 'dialog' in look && look.dialog === message.dialog)
        Promise.resolve(asked?.receive(message)).catch(reportUnexpected)
      })
      window.onClosed(() => {
        for (const dialog of here()) dialog.abandon()
      })
    },
  }
}
