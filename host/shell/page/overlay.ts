// Runs in every page of every window before the page's own code, in a script world of its own.
import type { ShellMessage } from '../overlay-messages'
import { type FileDialog, showFileDialog } from './file-dialog'
import { onShellMessage, send } from './host-line'
import { guardPage, keepOwnPage } from './keep-own-page'
import { setMenuKeys, watchKeys } from './keys'
import { showMenu } from './menu'
import { showMessageBox } from './message-box'

const dialogs = new Map<number, FileDialog>()

function receive(message: ShellMessage) {
  switch (message.kind) {
    case 'guard':
      return guardPage(message.on)
    case 'keys':
      return setMenuKeys(message.keys)
    case 'menu':
      return showMenu(message.menus)
    case 'message-box':
    case 'file-dialog':
      return whenPageStands(() => openDialog(message))
    case 'close-dialog':
      dialogs.get(message.dialog)?.close()
      return void dialogs.delete(message.dialog)
    default:
      dialogs.get(message.dialog)?.receive(message)
  }
}

function openDialog(message: ShellMessage & { kind: 'message-box' | 'file-dialog' }) {
  const { dialog } = message
  const dismiss = () => send({ kind: 'dismissed', dialog })
  if (message.kind === 'file-dialog') {
    const list = (folder: string) => send({ kind: 'folder-wanted', dialog, folder })
    const choose = (path: string, replace: boolean) => send({ kind: 'path-chosen', dialog, path, replace })
    dialogs.set(dialog, showFileDialog(message.options, { list, choose, dismiss }))
  } else {
    const close = showMessageBox(message.options, (button) =>
      send({ kind: 'button-pressed', dialog, button }),
    )
    dialogs.set(dialog, { close, receive() {} })
  }
}

/** The browser itself reports only the title that a page has when it arrives. */
function reportTitle() {
  let reported: string | undefined
  const report = () => {
    if (document.title !== reported) send({ kind: 'titled', title: (reported = document.title) })
  }
  report()
  new MutationObserver(report).observe(document.head, { subtree: true, childList: true, characterData: true })
}

function whenPageStands(show: () => void) {
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', show, { once: true })
  else show()
}

if (window === window.top) {
  onShellMessage(receive)
  watchKeys()
  keepOwnPage()
  whenPageStands(reportTitle)
  window.addEventListener('focus', () => send({ kind: 'focused' }))
  window.addEventListener('blur', () => send({ kind: 'blurred' }))
  window.addEventListener('resize', () => send({ kind: 'resized' }))
  if (document.hasFocus()) send({ kind: 'focused' })
}
