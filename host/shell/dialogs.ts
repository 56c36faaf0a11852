/*
 * Shows message boxes and file choosers in a window's overlay and turns the user's answers into
 * promises. `show` registers a numbered entry in `open`, sends the opening message to the overlay,
 * and resolves when an answer settles the entry or the window closes. Answers arrive through
 * `attach`, which finds the entry by its number, so a window has to be attached before its dialogs
 * can be answered. The choosers share `choosePath`, which also serves folder listings, new folders
 * and path checks while the dialog stays open.
 */
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { DesktopShell, FileDialogOptions, MessageOptions, ShellWindow } from './desktop-shell'
import { checkChoice, createFolder, initialLocation, listTypedFolder, type Purpose } from './file-choice'
import type { DialogMessage, ShellMessage } from './overlay-messages'
import type { BrowserWindow } from './shell-window'

interface Dialogs
  extends Pick<DesktopShell, 'showMessage' | 'chooseFile' | 'chooseFolder' | 'chooseSavePath'> {
  /** Enables dialogs in a window. Open dialogs are shown again after its page reloads. */
  attach(window: BrowserWindow): void
}

/**
 * A dialog without an answer yet. Its opening message is kept so that a reloaded page can be sent
 * the same dialog under the same number.
 */
interface OpenDialog {
  window: BrowserWindow
  openMessage: ShellMessage
  receive(message: DialogMessage): void | Promise<void>
  /** Called when the window closes while the dialog is open. */
  cancel(): void
}

export function createDialogs(browserWindow: (window: ShellWindow) => BrowserWindow | undefined): Dialogs {
  const open = new Map<number, OpenDialog>()
  let lastId = 0
  /** The folder where the next dialog starts when its caller gives no default path. */
  let lastFolder: string | undefined

  /** Shows a dialog and returns the value that `receive` settles it with, or `fallback` if the window closes. */
  function show<T>(
    over: ShellWindow,
    fallback: T,
    openMessage: (dialog: number) => ShellMessage,
    receive: (
      message: DialogMessage,
      settle: (value: T) => void,
      send: BrowserWindow['sendToOverlay'],
    ) => void | Promise<void>,
  ): Promise<T> {
    const window = browserWindow(over)
    if (!window) return Promise.resolve(fallback)
    return new Promise((resolve) => {
      const dialog = ++lastId
      const settle = (value: T) => {
        // Once its entry is gone, the dialog isn't sent again after a reload, and a repeated
        // answer finds nothing to act on.
        open.delete(dialog)
        window.sendToOverlay({ kind: 'close-dialog', dialog })
        resolve(value)
      }
      open.set(dialog, {
        window,
        openMessage: openMessage(dialog),
        receive: (message) => receive(message, settle, window.sendToOverlay),
        cancel: () => settle(fallback),
      })
      window.sendToOverlay(openMessage(dialog))
      window.show()
      window.focus()
    })
  }

  // Compares the whole options as JSON, so a box counts as the same only if its texts and buttons
  // all match, in the same window.
  function isAsked(options: MessageOptions, over: ShellWindow) {
    const question = JSON.stringify(options)
    return [...open.values()].some(
      ({ window, openMessage }) =>
        window === browserWindow(over) &&
        openMessage.kind === 'message-box' &&
        JSON.stringify(openMessage.options) === question,
    )
  }

  async function choosePath(purpose: Purpose, options: FileDialogOptions, over: ShellWindow) {
    // Nothing is on screen during this wait. `show` looks up the window only afterwards, and the
    // result is null if there is none by then.
    const location = await initialLocation(purpose, options.defaultPath, lastFolder)
    const filters = options.filters ?? []
    return show<string | null>(
      over,
      null,
      (dialog) => ({
        kind: 'file-dialog',
        dialog,
        options: { purpose, title: options.title, filters, ...location },
      }),
      async (message, settle, send) => {
        const { dialog } = message
        if (message.kind === 'dismissed') settle(null)
        if (message.kind === 'folder-requested') {
          const { folder } = message
          // Hides the outer `show`: this one sends a listing. A slow list passes its parts through
          // it, and the final listing follows.
          const show = (listing: Awaited<ReturnType<typeof listTypedFolder>>) =>
            send({ kind: 'folder-listed', dialog, folder, ...listing })
          show(await listTypedFolder(folder, show))
        }
        if (message.kind === 'create-folder') {
          const result = await createFolder(message.parent, message.name)
          if ('reason' in result) send({ kind: 'folder-refused', dialog, ...result })
          else send({ kind: 'folder-created', dialog, ...result })
        }
        if (message.kind === 'path-chosen') {
          // A refusal doesn't settle the dialog, so another path, or the same one with `replace`
          // set, can follow. Only an accepted choice moves `lastFolder`, which the choosers of all
          // windows share.
          const choice = await checkChoice(purpose, message.path, message.replace)
          if ('reason' in choice) return send({ kind: 'path-refused', dialog, ...choice })
          lastFolder = choice.folder
          settle(choice.path)
        }
      },
    )
  }

  return {
    showMessage(options, over) {
      // With three buttons and no `cancelButton`, closing gives index 2. `??` keeps an explicit 0.
      const closed = options.cancelButton ?? options.buttons.length - 1
      // Keys that are pressed again while the host is busy ask the same. One answer acts once.
      if (isAsked(options, over)) return Promise.resolve(closed)
      return show(
        over,
        closed,
        (dialog) => ({ kind: 'message-box', dialog, options }),
        (message, settle) => {
          if (message.kind === 'button-pressed') settle(message.button)
          if (message.kind === 'dismissed') settle(closed)
        },
      )
    },
    chooseFile: (options, over) => choosePath('open', options, over),
    chooseFolder: (options, over) => choosePath('folder', options, over),
    chooseSavePath: (options, over) => choosePath('save', options, over),
    attach(window) {
      const dialogsOfWindow = () => [...open.values()].filter((dialog) => dialog.window === window)
      window.onOverlayReady(() => {
        for (const { openMessage } of dialogsOfWindow()) window.sendToOverlay(openMessage)
      })
      window.onOverlayMessage((message) => {
        if (!('dialog' in message)) return
        const target = dialogsOfWindow().find(
          ({ openMessage }) => 'dialog' in openMessage && openMessage.dialog === message.dialog,
        )
        // An answer to a settled dialog, or to one of another window, has no target and is
        // ignored. A rejected handler is reported here, since nobody awaits it.
        Promise.resolve(target?.receive(message)).catch(reportUnexpected)
      })
      window.onClosed(() => {
        for (const dialog of dialogsOfWindow()) dialog.cancel()
      })
    },
  }
}
