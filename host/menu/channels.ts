import type { bridgeTable } from '../bridge/table'

export interface MenuSends {
  'menu:relay': (channel: string, ...args: unknown[]) => void
}

/** Menu rows with a push channel of their own. All others are sent as "menu:command" with their channel. */
export interface MenuPushes
  extends Record<Exclude<MenuPushChannel, keyof RowsWithArgument>, () => void>,
    RowsWithArgument {
  'menu:command': (channel: string, ...args: unknown[]) => void
}

/** The function that the page defines on `window` for the host to call. */
export interface ReloadQuestion {
  /** Describes what the user would lose if the window was reloaded now, apart from unsaved text. */
  __tarnForgeLostByReload?: () => string[]
}

interface RowsWithArgument {
  'menu:new-object': (kind: string) => void
  'menu:workspace-open-file': (path: string) => void
}

type Table = typeof bridgeTable
type Member = { [N in keyof Table]: Table[N][keyof Table[N]] }[keyof Table]
export type MenuPushChannel = Extract<Member, { kind: 'push'; channel: `menu:${string}` }>['channel']
