import type { Router } from './bridge/router'
import type { LogFile } from './log/log-file'
import type { LroRegistry } from './operations/lro-registry'
import type { SettingsFile } from './settings/settings-file'
import type { DesktopShell } from './shell/desktop-shell'
import type { StatusStore } from './status/status-store'

/** What every service may build on. `boot.ts` makes it once; a service's `start.ts` takes what it needs of it. */
export interface HostContext {
  shell: DesktopShell
  router: Router
  settings: SettingsFile
  status: StatusStore
  operations: LroRegistry
  log: LogFile
  /** True when the application checks itself: dialogs answer themselves and nothing waits for a person. */
  selfTest: boolean
}
