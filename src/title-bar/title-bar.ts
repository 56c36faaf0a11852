import './title-bar.css'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import maximizeSvg from '@vscode/codicons/src/icons/chrome-maximize.svg?raw'
import minimizeSvg from '@vscode/codicons/src/icons/chrome-minimize.svg?raw'
import restoreSvg from '@vscode/codicons/src/icons/chrome-restore.svg?raw'
import { bridge } from '../bridge'
import type { Menus } from '../commands/menus'
import { h } from '../dom/h'
import { closeIcon, createIcon, type Icon } from '../widgets/icon'
import { rowLabel } from '../widgets/row-label'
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
    title.title = document.title
    const [name, ...rest] = document.title.split(/(?= — Tarnforge$)/)
    title.replaceChildren(rowLabel(name!), ...rest.map((text) => h('span', {}, text)))
  }
  new MutationObserver(show).observe(document.head, { childList: true, characterData: true, subtree: true })
  show()
  return title
}

const maximizeIcon: Icon = { svg: maximizeSvg }
const restoreIcon: Icon = { svg: restoreSvg }

function createWindowControls() {
  const button = (icon: Icon, title: string, onclick: () => void) =>
    h('button', { type: 'button', className: 'titlebar-btn', title, onclick }, createIcon(icon))
  const maximize = button(maximizeIcon, '', () => bridge.win.toggleMaximize())
  const close = button(closeIcon, 'Close', () => bridge.win.close())
  close.classList.add('close')

  const showMaximized = (maximized: boolean) => {
    maximize.replaceChildren(createIcon(maximized ? restoreIcon : maximizeIcon))
    maximize.title = maximized ? 'Restore' : 'Maximize'
  }
  showMaximized(false)
  followState(bridge.win.isMaximized, bridge.win.onMaximizedChange, showMaximized).catch(reportUnexpected)

  return h(
    'div',
    // A click must not take the focus: after a cancelled close, typing continues where it was.
    { className: 'titlebar-controls', onmousedown: (event) => event.preventDefault() },
    button({ svg: minimizeSvg }, 'Minimize', () => bridge.win.minimize()),
    maximize,
    close,
  )
}
