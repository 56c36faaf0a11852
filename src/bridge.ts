import type { TarnForgeBridge } from '../host/bridge/channels'

declare global {
  interface Window {
    readonly tarnForge: TarnForgeBridge
  }
}

/** The page's only way to the host. */
export const bridge = window.tarnForge
