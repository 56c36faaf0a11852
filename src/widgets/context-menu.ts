import './context-menu.css'
import { createCleanup } from '@tarn-forge/common/cleanup'
import { createDebounce } from '@tarn-forge/common/debounce'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { listen } from '../dom/listen'
import { createTypeAhead } from './type-ahead'

export type MenuRow = { separator: true } | MenuAction

interface MenuAction {
  separator?: undefined
  label: string
  /** The shortcut to display. The menu does not bind it. */
  keyHint?: string
  /** Default true. A disabled row stays visible and ignores clicks. */
  enabled?: boolean
  /** Makes the row a toggle. */
  checked?: boolean
  tooltip?: string
  /** Set as `data-row`, so that a persistent menu can find and update the row. */
  id?: string
  run?: () => void
  /** A row with a submenu has no action of its own. */
  submenu?: MenuRow[]
}

/** Class names that identify a menu in selectors; all menus share one style. */
interface MenuClasses {
  menu: string
  item: string
  separator: string
  submenu?: string
}

interface ContextMenuOptions {
  /** Where to open, in window coordinates; the menu is shifted to stay inside the window. */
  x: number
  y: number
  rows: MenuRow[]
  classes: MenuClasses
  id?: string
}

/** A submenu stays open this long after the pointer leaves, so that it can cross other rows to reach it. */
const SUBMENU_GRACE_MS = 200
const WINDOW_EDGE = 4
/** Longer labels may be truncated, so they get a tooltip with the full text. */
const LONG_LABEL_LENGTH = 50

let closeCurrent: (() => void) | undefined
let watchedMenus = 0

/** Opens a menu, closing any open one, and returns its close function. */
export function openContextMenu({ x, y, rows, classes, id }: ContextMenuOptions): () => void {
  closeCurrent?.()
  const opener = document.activeElement
  const menu = buildMenu(rows, classes, () => close())
  if (id) menu.id = id

  const unwatch = watchMenu(menu, close)
  // Its rows act on what the user has seen in the environment and folder that are open now.
  const unfollow = bridge.context.onChanged(() => close())
  function close(byPress = false) {
    if (!menu.isConnected) return
    unwatch()
    unfollow()
    const hadFocus = menu.contains(document.activeElement)
    menu.remove()
    closeCurrent = undefined
    // A click outside sets the focus itself.
    if (hadFocus && !byPress && opener instanceof HTMLElement) opener.focus({ preventScroll: true })
  }

  document.body.append(menu)
  placeMenu(menu, x, y)
  // After a mouse click, no row is highlighted before the pointer or an arrow key has chosen one.
  if (opener?.matches(':focus-visible')) focusFirstRow(menu)
  else menu.focus({ preventScroll: true })
  closeCurrent = close
  return close
}

/** True while a menu or suggestion list is open. Escape then closes it rather than the dialog below it. */
export const isMenuOpen = () => watchedMenus > 0

/**
 * Builds a menu's element with its submenus inside, for menus that stay in the page.
 * `close` is called before a row runs.
 */
export function buildMenu(rows: MenuRow[], classes: MenuClasses, close: () => void): HTMLElement {
  const menu = buildLevel(rows, classes, close)
  menu.addEventListener('keydown', createKeyHandler(menu, close))
  menu.addEventListener('contextmenu', (event) => event.preventDefault())
  // The focus follows the pointer, so only one row is highlighted. A menu without the focus does not take it.
  menu.addEventListener('pointermove', ({ target }) => {
    const row = (target as Element).closest<HTMLElement>('.menu-row')
    if (row && isEnabled(row) && menu.contains(document.activeElement)) row.focus({ preventScroll: true })
  })
  return menu
}

/** Calls `close` on Escape, a press or focus outside, and when the window loses the focus; returns a disposer. */
export function watchMenu(menu: HTMLElement, close: (byPress: boolean) => void): () => void {
  const cleanup = createCleanup()
  cleanup.add(watchPopup([menu], close))
  cleanup.add(listen(window, 'blur', ({ target }) => target === window && close(false)))
  return cleanup.dispose
}

/** Like `watchMenu`, for a pop-up that stays open when the window loses the focus. Its opener belongs to `elements`. */
export function watchPopup(elements: HTMLElement[], close: (byPress: boolean) => void): () => void {
  const cleanup = createCleanup()
  const leave = ({ target }: Event) => {
    if (!(target instanceof Node && elements.some((element) => element.contains(target)))) close(true)
  }
  // Listen for both: a prevented pointerdown suppresses mousedown.
  cleanup.add(listen(window, 'pointerdown', leave, true))
  cleanup.add(listen(window, 'mousedown', leave, true))
  cleanup.add(listen(window, 'focusin', leave, true))
  cleanup.add(
    listen(
      window,
      'keydown',
      (event) => {
        if (event.key !== 'Escape') return
        event.preventDefault()
        event.stopPropagation()
        close(false)
      },
      true,
    ),
  )
  watchedMenus++
  cleanup.add(() => watchedMenus--)
  return cleanup.dispose
}

/** Puts a visible menu at a point, or as near to it as the window allows, with its submenus closed. */
export function placeMenu(menu: HTMLElement, x: number, y: number): void {
  for (const row of menu.querySelectorAll<HTMLElement>('[aria-expanded="true"]')) collapse(row)
  const clamp = (at: number, size: number, room: number) =>
    Math.max(0, Math.min(at, room - size - WINDOW_EDGE))
  menu.style.left = `${clamp(x, menu.offsetWidth, window.innerWidth)}px`
  menu.style.top = `${clamp(y, menu.offsetHeight, window.innerHeight)}px`
}

export function focusFirstRow(menu: HTMLElement): void {
  const first = enabledRows(menu)[0] ?? menu
  first.focus({ preventScroll: true })
}

export function setRowEnabled(row: HTMLElement, enabled: boolean, tooltip = ''): void {
  row.title = tooltip
  row.classList.toggle('disabled', !enabled)
  // Not the `disabled` property: a press on a disabled button would take the focus from the editor.
  row.ariaDisabled = enabled ? null : 'true'
}

const isEnabled = (row: HTMLElement) => row.ariaDisabled !== 'true'

function buildLevel(rows: MenuRow[], classes: MenuClasses, close: () => void): HTMLElement {
  const menu = h('div', { className: `menu raised ${classes.menu}`, role: 'menu', tabIndex: -1 })
  for (const row of rows) {
    if (row.separator)
      menu.append(h('div', { className: `menu-separator ${classes.separator}`, role: 'separator' }))
    else
      menu.append(
        row.submenu ? buildParentRow(row, row.submenu, classes, close) : buildRow(row, classes, close),
      )
  }
  return menu
}

function buildRow(action: MenuAction, classes: MenuClasses, close: () => void): HTMLElement {
  const row = h('button', {
    type: 'button',
    role: action.checked === undefined ? 'menuitem' : 'menuitemcheckbox',
    ariaChecked: action.checked === undefined ? null : String(action.checked),
    onclick: () => {
      if (!isEnabled(row) || !action.run) return
      close()
      action.run()
    },
  })
  fillRow(row, action, classes)
  if (action.keyHint) row.append(h('span', { className: `menu-key ${classes.item}-accel` }, action.keyHint))
  return row
}

function buildParentRow(
  action: MenuAction,
  rows: MenuRow[],
  classes: MenuClasses,
  close: () => void,
): HTMLElement {
  const row = h('div', { role: 'menuitem', ariaHasPopup: 'menu', ariaExpanded: 'false' })
  fillRow(row, action, classes)
  row.classList.add('has-submenu')
  row.append(h('span', { className: `menu-chevron ${classes.item}-chevron`, ariaHidden: 'true' }, '▸'))
  const submenu = buildLevel(rows, classes, close)
  if (classes.submenu) submenu.classList.add(classes.submenu)
  row.append(submenu)

  const delayedCollapse = createDebounce(() => {
    if (!submenu.contains(document.activeElement)) collapse(row)
  }, SUBMENU_GRACE_MS)
  row.addEventListener('pointerenter', () => {
    delayedCollapse.cancel()
    if (isEnabled(row)) expand(row)
  })
  row.addEventListener('pointerleave', delayedCollapse.schedule)
  return row
}

function fillRow(row: HTMLElement, { label, tooltip, id, enabled = true }: MenuAction, classes: MenuClasses) {
  row.className = `menu-row ${classes.item}`
  row.tabIndex = -1
  if (id) row.dataset.row = id
  setRowEnabled(row, enabled, tooltip ?? (label.length > LONG_LABEL_LENGTH ? label : ''))
  // <bdi> keeps the text direction when a style uses `direction: rtl` to truncate the start.
  row.append(h('span', { className: `menu-label ${classes.item}-label` }, h('bdi', {}, label)))
}

const submenuOf = (row: HTMLElement) => row.querySelector<HTMLElement>(':scope > .menu')!

const enabledRows = (menu: HTMLElement) =>
  [...menu.querySelectorAll<HTMLElement>(':scope > .menu-row')].filter(isEnabled)

function expand(row: HTMLElement) {
  if (row.ariaExpanded === 'true') return
  for (const other of row.parentElement!.querySelectorAll<HTMLElement>(':scope > [aria-expanded="true"]'))
    collapse(other)
  row.ariaExpanded = 'true'
  const submenu = submenuOf(row)
  const { left, right, top } = row.getBoundingClientRect()
  const fitsRight = right + submenu.offsetWidth + WINDOW_EDGE <= window.innerWidth
  placeMenu(submenu, fitsRight ? right : left - submenu.offsetWidth, top - WINDOW_EDGE)
}

function collapse(row: HTMLElement) {
  row.ariaExpanded = 'false'
}

function createKeyHandler(menu: HTMLElement, close: () => void) {
  const typeAhead = createTypeAhead()

  return (event: KeyboardEvent) => {
    const { key } = event
    const row = (event.target as Element).closest<HTMLElement>('.menu-row')
    const level = row?.parentElement ?? menu
    const rows = enabledRows(level)
    const at = row ? rows.indexOf(row) : -1
    const hasSubmenu = row?.ariaExpanded != null

    if (key === 'ArrowDown') rows[(at + 1) % rows.length]?.focus()
    else if (key === 'ArrowUp') rows.at(at < 0 ? -1 : at - 1)?.focus()
    else if (key === 'Home') rows[0]?.focus()
    else if (key === 'End') rows.at(-1)?.focus()
    else if (key === 'Tab') close()
    else if (row && hasSubmenu && ['ArrowRight', 'Enter', ' '].includes(key)) {
      expand(row)
      focusFirstRow(submenuOf(row))
    } else if (key === 'ArrowLeft' && level !== menu) {
      const parent = level.parentElement!
      parent.focus()
      collapse(parent)
    } else {
      const found = typeAhead(event, rows.map(labelOf), at)
      if (found === undefined) return
      rows[found]?.focus()
    }

    event.preventDefault()
    event.stopPropagation()
  }
}

const labelOf = (row: HTMLElement) => row.querySelector('.menu-label')!.textContent!
