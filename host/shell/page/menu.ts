/*
 * Builds the application menu from the shell's rows and shows it in a modal layer at the window's
 * top left corner, sending the id of a chosen row back to the shell.
 */
import { buildMenu, focusFirstRow, type MenuRow, placeMenu } from '../../../src/widgets/context-menu'
import type { OverlayMenuRow } from '../overlay-messages'
import { openLayer } from './layer'
import { send } from './shell-connection'

const classes = { menu: 'application-menu', item: 'application-menu-row', separator: '' }

/** The whole application menu, one row for each of its menus. */
export function showMenu(menus: OverlayMenuRow[]): void {
  // `close` is declared on the next line, so it is wrapped in a function that reads it when the
  // menu calls it.
  const menu = buildMenu(menus.map(toMenuRow), classes, () => close())
  const close = openLayer('Application menu', menu, () => close())
  // The parent is the dialog that fills the layer, so a press with it as target landed outside the
  // menu.
  menu.parentElement!.addEventListener(
    'pointerdown',
    ({ target }) => target === menu.parentElement && close(),
  )
  window.addEventListener('blur', () => close(), { once: true })
  placeMenu(menu, 0, 0)
  focusFirstRow(menu)
}

function toMenuRow({
  row,
  label,
  separator,
  accelerator,
  enabled,
  checked,
  submenu,
}: OverlayMenuRow): MenuRow {
  if (separator) return { separator }
  return {
    label,
    keyHint: accelerator,
    enabled,
    checked,
    ...(submenu ? { submenu: submenu.map(toMenuRow) } : { run: () => send({ kind: 'row-chosen', row }) }),
  }
}
