import type { RootSwitch } from './aot/root-switch'
import type { Router } from './bridge/router'
import type { UseCompiledOutput } from './build/use-compiled-output'
import type { ChangeFiles } from './disk/change-files'
import type { OpenContextStore } from './environment/open-context'
import type { LogFile } from './log/log-file'
import type { LroRegistry } from './operations/lro-registry'
import type { SettingsFile } from './settings/settings-file'
import type { DesktopShell } from './shell/desktop-shell'
import type { StatusStore } from './status/status-store'
import type { RunTextTask } from './text-tasks/text-tasks'

/** The facilities shared by all services. `boot.ts` creates it once; each `start.ts` picks what it needs. */
export interface HostContext {
  /** A service that has something to stop registers it with `shell.onWillQuit`. */
  shell: DesktopShell
  router: Router
  settings: SettingsFile
  status: StatusStore
  operations: LroRegistry
  /** Take the environment, the metadata root and the workspace folder from here, not from the settings. */
  openContext: OpenContextStore
  rootSwitch: RootSwitch
  log: LogFile
  /** Whatever changes the user's files does it inside this function. */
  changeFiles: ChangeFiles
  /** Whatever writes or reads the compiled packages does it inside this function. */
  useCompiledOutput: UseCompiledOutput
  /** Use it for every parse of a text from outside, which can be megabytes long or made to be slow. */
  runTextTask: RunTextTask
  /** True in self-test mode, where dialogs return fixed results instead of waiting for the user. */
  selfTest: boolean
}
