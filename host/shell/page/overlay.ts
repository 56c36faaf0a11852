// Runs in every page of every window before the page's own code, in an isolated world.
import { h } from '../../../src/dom/h'
import { guardPresses } from '../../../src/dom/press-guard'
import { APP_ICON_DATA_URI } from '../app-icon'
import type { ShellMessage } from '../overlay-messages'
import { overrideBrowserDefaults, setUnloadGuard } from './browser-defaults'
import { type FileDialog, showFileDialog } from './file-dialog'
import { setMenuKeys, watchKeys } from './keys'
import { layerRoot } from './layer'
import { showMenu } from './menu'
import { showMessageBox } from './message-box'
import { onShellMessage, send } from './shell-connection'

/**
 * The open dialogs under the numbers that the shell gave them. An entry is added by `openDialog`
 * and stays until the shell sends `close-dialog`, even if the user has already answered.
 */
const dialogs = new Map<number, FileDialog>()

function receive(message: ShellMessage) {
  switch (message.kind) {
    case 'guard':
      return setUnloadGuard(message.on)
    case 'keys':
      return setMenuKeys(message.keys)
    case 'menu':
      return showMenu(message.menus)
    case 'message-box':
    case 'file-dialog':
      // A dialog is appended to the document, so it waits until that has been parsed.
      return whenDomReady(() => openDialog(message))
    case 'close-dialog':
      dialogs.get(message.dialog)?.close()
      return void dialogs.delete(message.dialog)
    default:
      // The remaining kinds belong to one open dialog. A message for a number that isn't in the
      // map is dropped.
      dialogs.get(message.dialog)?.receive(message)
  }
}

/**
 * Answers carry the dialog's number, so the shell can tell which question they belong to. Nothing
 * closes here on an answer; the shell decides that.
 */
function openDialog(message: ShellMessage & { kind: 'message-box' | 'file-dialog' }) {
  const { dialog } = message
  const dismiss = () => send({ kind: 'dismissed', dialog })
  if (message.kind === 'file-dialog') {
    const list = (folder: string) => send({ kind: 'folder-requested', dialog, folder })
    const choose = (path: string, replace: boolean) => send({ kind: 'path-chosen', dialog, path, replace })
    const createFolder = (parent: string, name: string) =>
      send({ kind: 'create-folder', dialog, parent, name })
    dialogs.set(dialog, showFileDialog(message.options, { list, choose, createFolder, dismiss }))
  } else {
    const close = showMessageBox(message.options, (button) =>
      send({ kind: 'button-pressed', dialog, button }),
    )
    // A message box needs no further messages, but an empty `receive` lets both kinds share the
    // map.
    dialogs.set(dialog, { close, receive() {} })
  }
}

/** Reports title changes to the shell; the browser itself reports only a page's initial title. */
function reportTitle() {
  // Undefined differs from any title, so the first call reports even an empty one.
  let reported: string | undefined
  const report = () => {
    if (document.title !== reported) send({ kind: 'title-changed', title: (reported = document.title) })
  }
  report()
  // Observing the whole head also catches a title element that is added or replaced later. Other
  // changes in the head trigger the observer too, which is why `report` compares first.
  new MutationObserver(report).observe(document.head, { subtree: true, childList: true, characterData: true })
}

function whenDomReady(show: () => void) {
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', show, { once: true })
  else show()
}

// Frames inside the page run this script as well; without this check they would report their own
// titles and focus as the window's.
if (window === window.top) {
  onShellMessage(receive)
  guardPresses(layerRoot)
  watchKeys()
  overrideBrowserDefaults()
  whenDomReady(reportTitle)
  whenDomReady(() => document.head.append(h('link', { rel: 'icon', href: APP_ICON_DATA_URI })))
  window.addEventListener('focus', () => send({ kind: 'focused' }))
  window.addEventListener('blur', () => send({ kind: 'blurred' }))
  window.addEventListener('resize', () => send({ kind: 'resized' }))
  // A page that already has the focus gets no focus event, so its state is reported once here.
  if (document.hasFocus()) send({ kind: 'focused' })
}
