import './title-bar.css'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import type { Menus } from '../commands/menus'
import { h } from '../dom/h'
import { followState } from '../workbench/follow-state'
import { createMenuBar } from './menu-bar'

/** Fills the title bar with the menus, the quick-open button, the window title and the window controls. */
export function initTitleBar(bar: HTMLElement, menus: Menus): void {
  bar.classList.add(`platform-${bridge.platform}`)
  const menuBar = createMenuBar(menus)
  const controls = createWindowControls()
  const commandCenter = h('button', {
    type: 'button',
    className: 'titlebar-command-center',
    textContent: 'Tarnforge — Ctrl+P to search',
    title: 'Search AOT elements and source files (Ctrl+P)',
    // Keep the focus in the editor, so that quick open returns it there when it closes.
    onmousedown: (event) => event.preventDefault(),
    // Quick open listens for Ctrl+P on the window, so a synthetic key event opens it.
    onclick: () =>
      window.dispatchEvent(
        new KeyboardEvent('keydown', {
          key: 'p',
          code: 'KeyP',
          ctrlKey: true,
          bubbles: true,
          cancelable: true,
        }),
      ),
  })
  bar.append(menuBar, h('div', { className: 'titlebar-drag' }, commandCenter), createTitle(), controls)
  bar.addEventListener('dblclick', ({ target }) => {
    const isInteractive = [menuBar, commandCenter, controls].some((part) => part.contains(target as Node))
    if (!isInteractive) bridge.win.toggleMaximize()
  })
}

function createTitle() {
  const title = h('h1', { className: 'titlebar-title' })
  const show = () => {
    title.textContent = title.title = document.title
  }
  new MutationObserver(show).observe(document.head, { childList: true, characterData: true, subtree: true })
  show()
  return title
}

function createWindowControls() {
  const button = (symbol: string, title: string, onclick: () => void) =>
    h('button', { type: 'button', className: 'titlebar-btn', textContent: symbol, title, onclick })
  const maximize = button('', '', () => bridge.win.toggleMaximize())
  const close = button('×', 'Close', () => bridge.win.close())
  close.classList.add('close')

  const showMaximized = (maximized: boolean) => {
    maximize.textContent = maximized ? '❐' : '▢'
    maximize.title = maximized ? 'Restore' : 'Maximize'
  }
  showMaximized(false)
  followState(bridge.win.isMaximized, bridge.win.onMaximizedChange, showMaximized).catch(reportUnexpected)

  return h(
    'div',
    // A click must not take the focus: after a cancelled close, typing continues where it was.
    { className: 'titlebar-controls', onmousedown: (event) => event.preventDefault() },
    button('–', 'Minimize', () => bridge.win.minimize()),
    maximize,
    close,
  )
}
