import { matchesChord } from '@tarn-forge/common/chord'
import {
  AUTO_SAVE_ROW,
  buildAppMenuSpecs,
  buildFileMenuSpec,
  type MenuSpec,
  type MenuSpecEntry,
  type MenuSpecRow,
  type RecentItem,
} from '@tarn-forge/common/menus'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import type { Menus } from '../commands/menus'
import { h } from '../dom/h'
import { listen } from '../dom/listen'
import {
  buildMenu,
  focusFirstRow,
  type MenuRow,
  placeMenu,
  setRowEnabled,
  watchMenu,
} from '../widgets/context-menu'
import { followState } from '../workbench/follow-state'

const classes = {
  menu: 'titlebar-menu-dropdown',
  submenu: 'titlebar-submenu',
  item: 'titlebar-menu-entry',
  separator: 'titlebar-menu-separator',
}

/**
 * The menu bar. Its drop-downs stay in the DOM while closed. Clicking doesn't move the focus, so that the Edit
 * rows act on the focused field or editor; opening a menu by keyboard, or the first menu key after a click, does
 * move the focus into it.
 * Alt, F10 and Alt with a menu's first letter enter the bar from anywhere, and the focus returns when it closes.
 */
export function createMenuBar(menus: Menus): HTMLElement {
  const element = h('nav', { className: 'titlebar-menu', ariaLabel: 'Application menu' })
  element.addEventListener('mousedown', (event) => event.preventDefault())
  element.addEventListener('keydown', handleKey)
  const items = buildAppMenuSpecs({ workspace: { root: null }, recents: [] }).map(createItem)
  element.append(...items)

  let opened: HTMLElement | undefined
  let unwatch: (() => void) | undefined
  let autoSave = false
  /** What had the focus before a key moved it into the bar. */
  let returnTo: HTMLElement | undefined
  /** Whether Alt was pressed alone, and not as a modifier. */
  let isAltAlone = false

  element.addEventListener('focusout', ({ relatedTarget }) => {
    if (!element.contains(relatedTarget as Node | null)) returnTo = undefined
  })
  const watchAlt = (event: KeyboardEvent) => {
    isAltAlone = event.key === 'Alt' && !event.ctrlKey && !event.shiftKey
  }
  listen(window, 'keydown', watchAlt, true)
  for (const type of ['pointerdown', 'wheel', 'blur'] as const)
    listen(window, type, () => (isAltAlone = false), { capture: true, passive: true })
  listen(window, 'keydown', enterOpenMenu, true)
  listen(window, 'keydown', enterByKey)
  listen(window, 'keyup', enterByKey)

  followState(bridge.files.autoSave, bridge.files.onAutoSaveChanged, (on) =>
    setAutoSaveMark(on === true),
  ).catch(reportUnexpected)
  bridge.workspace.onChanged(refreshFileMenu)
  // The request makes the host check which recent paths still exist.
  const checkRecents = () => void bridge.workspace.listRecent().catch(reportUnexpected)
  listen(window, 'focus', checkRecents)
  bridge.fsops.onChanged(checkRecents)
  void refreshFileMenu()
  menus.onDidChangeEnabled(showRowState)
  return element

  function showRowState(row: MenuSpecRow) {
    const { enabled, disabledReason } = menus.stateOf(row)
    // Some rows appear in more than one menu.
    for (const entry of element.querySelectorAll<HTMLElement>(`[data-row="${rowId(row)}"]`))
      setRowEnabled(entry, enabled, disabledReason)
  }

  function createItem({ id, label, entries }: MenuSpec) {
    const button = h(
      'button',
      { type: 'button', className: 'titlebar-menu-button', ariaHasPopup: 'menu' },
      label,
    )
    const item = h('div', { className: 'titlebar-menu-item' }, button, buildDropdown(entries))
    item.dataset.menu = id
    button.onclick = () => (item === opened ? close() : open(item))
    item.onpointerenter = () => opened && item !== opened && open(item)
    return item
  }

  function buildDropdown(entries: MenuSpecEntry[]) {
    return buildMenu(entries.map(toMenuRow), classes, close)
  }

  function toMenuRow(entry: MenuSpecEntry): MenuRow {
    if (entry.separator) return entry
    const { label, accelerator, keyHint = accelerator, submenu } = entry
    const { enabled, disabledReason } = menus.stateOf(entry)
    return {
      label,
      keyHint,
      enabled,
      tooltip: disabledReason,
      id: rowId(entry),
      ...(submenu ? { submenu: submenu.map(toMenuRow) } : { run: () => menus.run(entry) }),
    }
  }

  function open(item: HTMLElement) {
    close()
    opened = item
    item.classList.add('open')
    const { left, bottom } = item.getBoundingClientRect()
    placeMenu(dropdownOf(item), left, bottom)
    unwatch = watchMenu(element, close)
  }

  function close() {
    if (!opened) return
    const item = opened
    opened = undefined
    unwatch?.()
    if (dropdownOf(item).contains(document.activeElement)) (returnTo ?? buttonOf(item)).focus()
    item.classList.remove('open')
  }

  /** Runs after the focused view, which may use the key itself, as a terminal uses Alt+F. */
  function enterByKey(event: KeyboardEvent) {
    const isBehindDialog = event.target instanceof Element && event.target.closest('[role="dialog"]')
    if (event.defaultPrevented || isBehindDialog || !element.checkVisibility()) return
    if (event.type === 'keyup' ? event.key === 'Alt' && isAltAlone : isMenuKey(event)) {
      if (element.contains(document.activeElement)) leaveBar()
      else {
        rememberFocus()
        buttonOf(items[0]!).focus()
      }
    } else {
      const item = items.find((item) => matchesChord(event, `Alt+${buttonOf(item).textContent[0]}`))
      if (event.type === 'keyup' || !item) return
      rememberFocus()
      openByKeyboard(item)
    }
    event.preventDefault()
  }

  /** During a debug session F10 is Step Over, also if it is pressed before the last step has ended. */
  function isMenuKey(event: KeyboardEvent) {
    return matchesChord(event, 'F10') && !event.repeat && menus.isEnabled('menu:debug-start')
  }

  /** After a click, these keys are meant for the menu, and must not press a button or edit text behind it. */
  function enterOpenMenu(event: KeyboardEvent) {
    if (!opened || element.contains(document.activeElement)) return
    if (event.key === 'ArrowLeft' || event.key === 'ArrowRight') {
      rememberFocus()
      openNeighbor(opened, event.key)
    } else if (['ArrowDown', 'ArrowUp', 'Enter', ' '].includes(event.key)) {
      rememberFocus()
      focusFirstRow(dropdownOf(opened))
    } else return
    event.preventDefault()
    event.stopImmediatePropagation()
  }

  function rememberFocus() {
    const focused = document.activeElement
    if (focused instanceof HTMLElement && !element.contains(focused)) returnTo = focused
  }

  function leaveBar() {
    const target = returnTo
    close()
    if (target) target.focus()
    else (document.activeElement as HTMLElement).blur()
  }

  /** Moves between the menus. An open drop-down handles its own keys before they reach this listener. */
  function handleKey(event: KeyboardEvent) {
    const item = (event.target as Element).closest<HTMLElement>('.titlebar-menu-item')
    if (!item) return
    const isOnButton = event.target === buttonOf(item)
    if (event.key === 'ArrowLeft' || event.key === 'ArrowRight') openNeighbor(item, event.key)
    else if (isOnButton && ['ArrowDown', 'Enter', ' '].includes(event.key)) openByKeyboard(item)
    else if (isOnButton && event.key === 'Escape') leaveBar()
    else return
    event.preventDefault()
  }

  /** Moves to the menu beside this one, and opens it if a menu was open. */
  function openNeighbor(item: HTMLElement, key: 'ArrowLeft' | 'ArrowRight') {
    const step = key === 'ArrowLeft' ? -1 : 1
    const next = items[(items.indexOf(item as HTMLDivElement) + step + items.length) % items.length]!
    const wasOpen = opened !== undefined
    buttonOf(next).focus()
    if (wasOpen) openByKeyboard(next)
  }

  function openByKeyboard(item: HTMLElement) {
    open(item)
    focusFirstRow(dropdownOf(item))
  }

  function setAutoSaveMark(on: boolean) {
    autoSave = on
    const label = element.querySelector(`[data-row="${AUTO_SAVE_ROW}"] .titlebar-menu-entry-label`)!
    label.textContent = on ? '✓ Auto Save' : 'Auto Save'
  }

  async function refreshFileMenu() {
    try {
      const [workspace, recents] = await Promise.all([bridge.workspace.get(), bridge.workspace.listRecent()])
      const entries = buildFileMenuSpec({
        workspace: workspace as { root: string | null },
        recents: recents as RecentItem[],
      })
      const file = items[0]!
      if (file === opened) close()
      dropdownOf(file).replaceWith(buildDropdown(entries))
      setAutoSaveMark(autoSave)
    } catch {
      // On failure the File menu keeps its previous rows.
    }
  }
}

const buttonOf = (item: HTMLElement) => item.querySelector<HTMLElement>(':scope > .titlebar-menu-button')!
const dropdownOf = (item: HTMLElement) => item.querySelector<HTMLElement>(':scope > .titlebar-menu-dropdown')!
const rowId = ({ id, channel }: MenuSpecRow) => id ?? channel
