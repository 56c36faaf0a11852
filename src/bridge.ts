import { setUnexpectedReporter } from '@tarn-forge/common/report-unexpected'
import type { ContextBridge, TarnForgeBridge } from '../host/bridge/channels'

declare global {
  interface Window {
    readonly tarnForge: TarnForgeBridge
  }
}

// `reportError` raises the window's "error" event, which the bridge script forwards to the host's log file.
setUnexpectedReporter((error) => reportError(error))

type Namespace = keyof ContextBridge
type Members<N extends Namespace> = Omit<TarnForgeBridge[N], keyof ContextBridge[N]>

/**
 * The page's only access to the host. Requests that change something in the open environment or folder are not among its
 * members but in `bridge.currentContext()`, so that each of them belongs to what the user saw.
 */
export const bridge: Omit<TarnForgeBridge, Namespace> & { readonly [N in Namespace]: Members<N> } =
  window.tarnForge
