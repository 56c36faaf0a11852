import type { HostContext } from '../host-context'

/** The title bar's window controls; each acts on the window that sent it. */
export function startWindowService({ router }: Pick<HostContext, 'router'>): void {
  router.on('win:minimize', (window) => window.minimize())
  router.on('win:toggle-maximize', (window) => (window.isMaximized ? window.restore() : window.maximize()))
  router.on('win:close', (window) => void window.close())
  router.handle('win:is-maximized', (window) => window.isOpen && window.isMaximized)
}
