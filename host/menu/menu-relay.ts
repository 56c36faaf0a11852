import { listMenuRows } from '@tarn-forge/common/menus'
import { type BridgeMember, bridgeTable } from '../bridge/table'
import type { MenuPushChannel } from './channels'

export type MenuRelayResolution =
  | { kind: 'native'; action: 'quit' | 'toggle-devtools' | 'new-window' | 'toggle-auto-save' | 'about' }
  /** `zoomDir` is unchecked; the workbench sends "reset", "in" or "out". */
  | { kind: 'native'; action: 'zoom'; zoomDir: unknown }
  | { kind: 'cancel-build' }
  | { kind: 'resend'; channel: MenuPushChannel; args: unknown[] }
  | { kind: 'forward'; channel: string; args: unknown[] }
  | { kind: 'ignore' }

const menuChannels = new Set([...listMenuRows().keys()].map(({ channel }) => channel))
const pushChannels = new Set(
  Object.values<Record<string, BridgeMember>>(bridgeTable)
    .flatMap((members) => Object.values(members))
    .filter(({ kind }) => kind === 'push')
    .map(({ channel }) => channel),
)

/**
 * Decides how the host handles a chosen menu row: itself, through the push that the row has on the bridge, or, like
 * every new row, by forwarding its channel as "menu:command".
 */
export function resolveMenuRelay(channel: unknown, args: unknown[]): MenuRelayResolution {
  if (typeof channel !== 'string') return { kind: 'ignore' }
  switch (channel) {
    case 'menu:quit':
      return { kind: 'native', action: 'quit' }
    case 'menu:toggle-devtools':
      return { kind: 'native', action: 'toggle-devtools' }
    case 'menu:zoom':
      return { kind: 'native', action: 'zoom', zoomDir: args[0] }
    case 'menu:run-cancel-build':
      return { kind: 'cancel-build' }
    case 'menu:file-new-window':
      return { kind: 'native', action: 'new-window' }
    case 'menu:file-toggle-auto-save':
      return { kind: 'native', action: 'toggle-auto-save' }
    case 'menu:help-about':
      return { kind: 'native', action: 'about' }
    // The page sends these as requests to the workspace service.
    case 'menu:workspace-open':
    case 'menu:workspace-close':
    case 'menu:workspace-clear-recent':
      return { kind: 'ignore' }
  }
  if (isMenuPush(channel)) return { kind: 'resend', channel, args }
  return menuChannels.has(channel) ? { kind: 'forward', channel, args } : { kind: 'ignore' }
}

const isMenuPush = (channel: string): channel is MenuPushChannel =>
  channel.startsWith('menu:') && pushChannels.has(channel)
