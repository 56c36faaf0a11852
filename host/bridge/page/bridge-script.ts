// Runs in every workbench window before the page's own code.

import { createBridge } from './bridge-object'
import { forwardErrors } from './error-forwarding'
import { connectToHost } from './host-connection'
import { syncTitle } from './sync-title'

const host = connectToHost(window)
Object.defineProperty(window, 'tarnForge', { value: createBridge(host), enumerable: true })
forwardErrors(host)
syncTitle(host)
