import { messageOf } from '@tarn-forge/common/ipc-result'
import { listMenuRows } from '@tarn-forge/common/menus'
import { listNames } from '@tarn-forge/common/truncate'
import type { PushPayload } from '../bridge/channels'
import { menuPushChannels } from '../bridge/table'
import { isGone } from '../disk/is-gone'
import type { AutoSave } from '../files/auto-save'
import type { HostContext } from '../host-context'
import type { ShellWindow } from '../shell/desktop-shell'
import { isResponsive } from '../shell/is-responsive'
import { zoomByStep } from '../shell/zoom'
import type { WorkspaceService } from '../workspace/start'
import type { MenuPushChannel, ReloadQuestion } from './channels'

const LOST_BY_RELOAD: keyof ReloadQuestion = '__tarnForgeLostByReload'

export interface MenuServices extends Pick<HostContext, 'shell' | 'router'> {
  workspace: WorkspaceService
  autoSave: AutoSave
  /** Lets the user pick another metadata root and switches to it. */
  chooseAotRoot(over: ShellWindow): Promise<unknown>
  cancelBuild(): void
  restartBuild(): Promise<unknown>
  openWindow(): Promise<unknown>
}

type RunHostRow = (services: MenuServices, window: ShellWindow, argument: unknown) => unknown

/** The rows that the host runs, by channel. The features of the page handle all others. */
export const hostRows: ReadonlyMap<string, RunHostRow> = new Map(
  Object.entries<RunHostRow>({
    'menu:file-new-window': ({ openWindow }) => openWindow(),
    'menu:file-toggle-auto-save': ({ autoSave }, window) => autoSave.toggle(window),
    'menu:file-open-aot-folder': ({ chooseAotRoot }, window) => chooseAotRoot(window),
    'menu:workspace-open': async ({ workspace, shell }, window) =>
      showRefusal(shell, window, await workspace.chooseWorkspaceFolder(window)),
    'menu:workspace-open-recent': (services, window, path) =>
      typeof path === 'string' && openRecentFolder(services, window, path),
    'menu:workspace-clear-recent': ({ workspace, shell }, window) =>
      showRefusal(shell, window, workspace.clearAllRecentItems()),
    'menu:workspace-close': ({ workspace, shell }, window) =>
      showRefusal(shell, window, workspace.clearWorkspaceFolder()),
    'menu:quit': ({ shell }) => shell.quit(),
    'menu:reload': reloadIfConfirmed,
    'menu:toggle-devtools': (_services, window) => window.toggleDeveloperTools(),
    'menu:zoom': (_services, window, direction) => zoomByStep(window, direction),
    'menu:run-cancel-build': ({ cancelBuild }) => cancelBuild(),
    'menu:run-restart-build': ({ restartBuild, shell }, window) =>
      restartBuild().catch((error: unknown) =>
        shell.showMessage(
          {
            type: 'info',
            title: 'Restart Build',
            message: 'The build was not restarted',
            detail: messageOf(error),
            buttons: ['OK'],
          },
          window,
        ),
      ),
    'menu:help-about': ({ shell }, window) => shell.showMessage(aboutMessage(shell.version), window),
  }),
)

/** Those who come from other editors press Ctrl+R to rename something. */
async function reloadIfConfirmed({ shell }: MenuServices, window: ShellWindow) {
  const lost = await listLostByReload(window)
  if (lost.length > 0) {
    const question = {
      type: 'question' as const,
      title: 'Reload',
      message: 'Reload this window?',
      detail: `This closes ${listNames(lost)}.`,
      buttons: ['Reload', 'Cancel'],
      defaultButton: 1,
    }
    if ((await shell.showMessage(question, window)) !== 0) return
  }
  await window.reload()
}

/** Returns nothing for a page that is broken, which a reload may mend. */
async function listLostByReload(window: ShellWindow): Promise<string[]> {
  try {
    const lost = (await isResponsive(window)) && (await window.run(`window.${LOST_BY_RELOAD}?.()`))
    return Array.isArray(lost) ? lost.map(String) : []
  } catch {
    return []
  }
}

async function openRecentFolder({ workspace, shell }: MenuServices, window: ShellWindow, path: string) {
  if (!(await isGone(path))) return showRefusal(shell, window, workspace.setWorkspaceFolder(path))
  await workspace.checkRecentItems()
  const message = `The folder ${path} is gone`
  const detail = 'It was removed from Open Recent.'
  return shell.showMessage({ type: 'info', title: 'Open Recent', message, detail, buttons: ['OK'] }, window)
}

/** The folder and the Open Recent list are stored in the settings, which can't always be saved. */
function showRefusal(
  shell: MenuServices['shell'],
  window: ShellWindow,
  result: { ok: boolean; error?: string },
) {
  if (result.ok || !result.error) return undefined
  const message = 'The workspace was not changed'
  return shell.showMessage(
    { type: 'error', title: 'Workspace', message, detail: result.error, buttons: ['OK'] },
    window,
  )
}

const menuChannels = new Set([...listMenuRows().keys()].map(({ channel }) => channel))

/**
 * Runs the menu row with this channel, wherever it was chosen: in the application menu, by its accelerator, or in the
 * page. A row of the page is sent as "menu:command" with its channel, or by the push that some older rows have.
 */
export async function runMenuRow(
  services: MenuServices,
  window: ShellWindow,
  channel: unknown,
  args: readonly unknown[] = [],
): Promise<void> {
  if (typeof channel !== 'string') return
  const run = hostRows.get(channel)
  if (run) await services.router.runFor(window, () => run(services, window, args[0]))
  else if (isMenuPush(channel))
    // The arguments come from the page's own menu row, and go back to it unchanged.
    services.router.push(window, channel, ...(args as PushPayload<typeof channel>))
  else if (menuChannels.has(channel)) services.router.push(window, 'menu:command', channel, ...args)
}

const isMenuPush = (channel: string): channel is MenuPushChannel => menuPushChannels.has(channel)

const aboutMessage = (version: string) => ({
  type: 'info' as const,
  title: 'About Tarnforge',
  message: 'Tarnforge',
  detail: [
    `Version ${version}`,
    'A standalone IDE for Microsoft D365 F&O X++ development.',
    '',
    'Made by the Tarnforge developers.',
  ].join('\n'),
  buttons: ['OK'],
})
