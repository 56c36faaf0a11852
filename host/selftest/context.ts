import type { AotService } from '../aot/aot-service'
import type { MetadataRoot } from '../aot/root-switch'
import type { CallGit } from '../git/git-protocol'
import type { HostContext } from '../host-context'
import type { ShellWindow } from '../shell/desktop-shell'

/** The host services that the checks call directly. */
export interface SelfTestServices extends HostContext {
  aot: AotService
  callGit: CallGit
  /** The metadata root that the application started with. */
  bootRoot: MetadataRoot
  /** Tells the language server that the index is ready. */
  announceIndex(): void
}

export interface SelfTestContext extends SelfTestServices {
  /** The window under test. */
  window: ShellWindow
}
