import type { RootSwitch } from './aot/root-switch'
import type { Router } from './bridge/router'
import type { LogFile } from './log/log-file'
import type { LroRegistry } from './operations/lro-registry'
import type { SettingsFile } from './settings/settings-file'
import type { DesktopShell } from './shell/desktop-shell'
import type { StatusStore } from './status/status-store'

/** The facilities shared by all services. `boot.ts` creates it once; each `start.ts` picks what it needs. */
export interface HostContext {
  /** A service that has something to stop registers it with `shell.onWillQuit`. */
  shell: DesktopShell
  router: Router
  settings: SettingsFile
  status: StatusStore
  operations: LroRegistry
  rootSwitch: RootSwitch
  log: LogFile
  /** True in self-test mode, where dialogs return fixed results instead of waiting for the user. */
  selfTest: boolean
}
