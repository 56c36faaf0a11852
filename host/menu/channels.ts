import type { RelayableMenuChannel } from './menu-relay'

export interface MenuSends {
  'menu:relay': (channel: string, ...args: unknown[]) => void
}

/** Menu rows with a push channel of their own. All others are sent as "menu:command" with their channel. */
export interface MenuPushes
  extends Record<Exclude<RelayableMenuChannel, keyof RowsWithArgument>, () => void>,
    RowsWithArgument {
  'menu:command': (channel: string, ...args: unknown[]) => void
}

interface RowsWithArgument {
  'menu:new-object': (kind: string) => void
  'menu:workspace-open-file': (path: string) => void
}
