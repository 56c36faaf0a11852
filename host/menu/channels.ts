export interface MenuSends {
  'menu:relay': (channel: string, ...args: unknown[]) => void
}

type Notice = () => void

/** Menu rows that the page acts on; every other row travels as "menu:command" with its channel. */
export interface MenuPushes {
  'menu:command': (channel: string, ...args: unknown[]) => void
  'menu:new-object': (kind: string) => void
  'menu:workspace-open-file': (path: string) => void
  'menu:save': Notice
  'menu:save-all': Notice
  'menu:file-new-text': Notice
  'menu:file-new': Notice
  'menu:file-open': Notice
  'menu:file-save-as': Notice
  'menu:file-revert': Notice
  'menu:file-close-editor': Notice
  'menu:file-new-project': Notice
  'menu:file-open-project': Notice
  'menu:build-model': Notice
  'menu:db-sync': Notice
  'menu:deploy': Notice
  'menu:create-package': Notice
  'menu:toggle-sidebar': Notice
  'menu:toggle-output': Notice
  'menu:toggle-chat': Notice
  'menu:toggle-secondary': Notice
  'menu:split-editor': Notice
  'menu:reset-layout': Notice
}
