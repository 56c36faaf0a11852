export type MenuRelayResolution =
  | { kind: 'native'; action: 'quit' | 'toggle-devtools' | 'new-window' | 'toggle-auto-save' | 'about' }
  /** `zoomDir` is unchecked; the workbench sends "reset", "in" or "out". */
  | { kind: 'native'; action: 'zoom'; zoomDir: unknown }
  | { kind: 'cancel-build' }
  | { kind: 'resend'; channel: RelayableMenuChannel; args: unknown[] }
  | { kind: 'forward'; channel: string; args: unknown[] }
  | { kind: 'ignore' }

/** The channels that the host pushes back to the window whose title bar relayed them. */
const RELAYABLE_MENU_CHANNELS = [
  'menu:save',
  'menu:save-all',
  'menu:build-model',
  'menu:db-sync',
  'menu:deploy',
  'menu:create-package',
  'menu:new-object',
  'menu:toggle-sidebar',
  'menu:toggle-output',
  'menu:toggle-chat',
  'menu:toggle-secondary',
  'menu:split-editor',
  'menu:reset-layout',
  'menu:file-new-text',
  'menu:file-new',
  'menu:file-open',
  'menu:file-save-as',
  'menu:file-revert',
  'menu:file-close-editor',
  'menu:file-new-project',
  'menu:file-open-project',
  'menu:workspace-open-file',
] as const

export type RelayableMenuChannel = (typeof RELAYABLE_MENU_CHANNELS)[number]

/** Decides how the host handles a menu row that the title bar relayed. */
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
  }
  const relayable = RELAYABLE_MENU_CHANNELS.find((known) => known === channel)
  if (relayable) return { kind: 'resend', channel: relayable, args }
  return isGenericMenuChannel(channel) ? { kind: 'forward', channel, args } : { kind: 'ignore' }
}

const GENERIC_PREFIXES = ['menu:edit-', 'menu:run-', 'menu:debug-', 'menu:model-', 'menu:help-']

/** A generic channel is pushed as the argument of "menu:command" instead of under its own name. */
function isGenericMenuChannel(channel: string): boolean {
  return channel === 'menu:file-preferences' || GENERIC_PREFIXES.some((prefix) => channel.startsWith(prefix))
}
