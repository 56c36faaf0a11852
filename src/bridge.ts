import { setUnexpectedReporter } from '@tarn-forge/common/report-unexpected'
import type { TarnForgeBridge } from '../host/bridge/channels'

declare global {
  interface Window {
    readonly tarnForge: TarnForgeBridge
  }
}

// `reportError` raises the window's "error" event, which the bridge script forwards to the host's log file.
setUnexpectedReporter((error) => reportError(error))

/** The page's only access to the host. */
export const bridge = window.tarnForge
