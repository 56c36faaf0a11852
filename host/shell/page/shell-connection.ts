/*
 * Exchanges messages with the shell as JSON text through two global functions, one called to send
 * and one assigned here to receive.
 */
import { OVERLAY_RECEIVE, OVERLAY_SEND, type OverlayMessage, type ShellMessage } from '../overlay-messages'

const globals = globalThis as unknown as Record<
  typeof OVERLAY_SEND | typeof OVERLAY_RECEIVE,
  (text: string) => void
>

export function send(message: OverlayMessage): void {
  globals[OVERLAY_SEND](JSON.stringify(message))
}

/**
 * There is a single listener: a second call replaces the first.
 */
export function onShellMessage(listener: (message: ShellMessage) => void): void {
  globals[OVERLAY_RECEIVE] = (text) => listener(JSON.parse(text) as ShellMessage)
}
