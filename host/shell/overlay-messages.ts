/**
 * What the shell and its overlay in each page tell each other. The overlay runs in a script world of its own:
 * it shares the document with the page's code, but no function and no variable, and only there does the line exist.
 */
export const OVERLAY_WORLD = 'tarnforge-shell'
export const OVERLAY_SEND = 'tarnForgeShellSend'
export const OVERLAY_RECEIVE = 'tarnForgeShellReceive'

export type OverlayMessage = { kind: 'focused' } | { kind: 'blurred' } | { kind: 'resized' }

export type ShellMessage = never
