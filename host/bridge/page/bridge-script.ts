// Runs in every workbench window before the page's own code.

import type { Theme } from '@tarn-forge/common/theme'
import { createBridge } from './bridge-object'
import { forwardErrors } from './error-forwarding'
import { connectToHost } from './host-connection'
import { setInitialTheme } from './initial-theme'
import { syncTitle } from './sync-title'

/** Filled in by the host when it injects the script into a window. */
declare const __TARN_FORGE_HOST__: { theme?: Theme }

setInitialTheme(__TARN_FORGE_HOST__.theme)
const host = connectToHost(window)
Object.defineProperty(window, 'tarnForge', { value: createBridge(host), enumerable: true })
forwardErrors(host)
syncTitle(host)
