import type { ActiveModelRequests } from '../active-model/channels'
import type { AotPushes, AotRequests } from '../aot/channels'
import type { BuildPushes, BuildRequests } from '../build/channels'
import type { ChatPushes, ChatRequests } from '../chat/channels'
import type { DebugPushes, DebugRequests } from '../debug/channels'
import type { DeployPushes, DeployRequests } from '../deploy/channels'
import type { DeployLedgerPushes, DeployLedgerRequests } from '../deploy-ledger/channels'
import type { DesignerRequests } from '../designer/channels'
import type { EnvironmentPushes, EnvironmentRequests } from '../environment/channels'
import type { EventsRequests } from '../events/channels'
import type { ExplorerPushes, ExplorerRequests } from '../explorer/channels'
import type { FilesPushes, FilesRequests, FilesSends } from '../files/channels'
import type { FirstRunPushes, FirstRunRequests } from '../first-run/channels'
import type { GitPushes, GitRequests } from '../git/channels'
import type { GitRemotePushes, GitRemoteRequests } from '../git-remote/channels'
import type { LanguagePushes, LanguageRequests, LanguageSends } from '../language/channels'
import type { LogSends } from '../log/channels'
import type { MenuPushes, MenuSends } from '../menu/channels'
import type { MetadataConfigRequests } from '../metadata-configs/channels'
import type { ModelsPushes, ModelsRequests } from '../models/channels'
import type { OperationsPushes, OperationsRequests } from '../operations/channels'
import type { PackagePushes, PackageRequests } from '../package/channels'
import type { ProjectsPushes, ProjectsRequests } from '../projects/channels'
import type { ReportPreviewRequests } from '../report-preview/channels'
import type { ScaffoldRequests } from '../scaffold/channels'
import type { SettingsPushes, SettingsRequests } from '../settings/channels'
import type { StatusPushes, StatusRequests } from '../status/channels'
import type { TerminalPushes, TerminalRequests, TerminalSends } from '../terminal/channels'
import type { UpdatePushes, UpdateRequests } from '../update/channels'
import type { WebLinksRequests } from '../web-links/channels'
import type { WindowPushes, WindowRequests, WindowSends } from '../windows/channels'
import type { WizardRequests } from '../wizard/channels'
import type { WorkspacePushes, WorkspaceRequests } from '../workspace/channels'
import type { XppTestsPushes, XppTestsRequests } from '../xpp-tests/channels'
import type { bridgeTable, MENU_COMMAND_CHANNEL, MENU_RELAY_CHANNEL, PAGE_ERROR_CHANNEL } from './table'

// Each service describes its channels in its own channels.ts and is listed here once.
interface Requests
  extends ActiveModelRequests,
    AotRequests,
    BuildRequests,
    ChatRequests,
    DeployLedgerRequests,
    DeployRequests,
    DesignerRequests,
    EnvironmentRequests,
    DebugRequests,
    EventsRequests,
    ExplorerRequests,
    FilesRequests,
    FirstRunRequests,
    GitRemoteRequests,
    GitRequests,
    LanguageRequests,
    MetadataConfigRequests,
    ModelsRequests,
    OperationsRequests,
    PackageRequests,
    ProjectsRequests,
    ReportPreviewRequests,
    ScaffoldRequests,
    SettingsRequests,
    StatusRequests,
    UpdateRequests,
    TerminalRequests,
    WebLinksRequests,
    WindowRequests,
    WizardRequests,
    WorkspaceRequests,
    XppTestsRequests {}
interface Sends extends FilesSends, LanguageSends, LogSends, MenuSends, TerminalSends, WindowSends {}
interface Pushes
  extends AotPushes,
    BuildPushes,
    ChatPushes,
    DeployLedgerPushes,
    DebugPushes,
    DeployPushes,
    EnvironmentPushes,
    ExplorerPushes,
    FilesPushes,
    FirstRunPushes,
    GitPushes,
    GitRemotePushes,
    LanguagePushes,
    MenuPushes,
    ModelsPushes,
    OperationsPushes,
    PackagePushes,
    ProjectsPushes,
    SettingsPushes,
    StatusPushes,
    UpdatePushes,
    TerminalPushes,
    WindowPushes,
    WorkspacePushes,
    XppTestsPushes {}

type Table = typeof bridgeTable
type Member = { [N in keyof Table]: Table[N][keyof Table[N]] }[keyof Table]
type ChannelOfKind<Kind> = Extract<Member, { kind: Kind }>['channel']

export type RequestChannel = ChannelOfKind<'request'> | keyof MetadataConfigRequests
export type SendChannel = ChannelOfKind<'send'> | typeof MENU_RELAY_CHANNEL | typeof PAGE_ERROR_CHANNEL
/** "build:done", "setup:state" and "term:root-notice" have no member in the table, because no view shows them. */
export type PushChannel =
  ChannelOfKind<'push'> | typeof MENU_COMMAND_CHANNEL | 'build:done' | 'setup:state' | 'term:root-notice'

/** Doesn't compile, and names the channel, when one is in the table but in no `channels.ts`, or the reverse. */
type Within<Channel extends Allowed, Allowed> = Channel
export type DescribedChannel =
  | Within<keyof Requests, RequestChannel>
  | Within<RequestChannel, keyof Requests>
  | Within<keyof Sends, SendChannel>
  | Within<SendChannel, keyof Sends>
  | Within<keyof Pushes, PushChannel>
  | Within<PushChannel, keyof Pushes>

type Call = (...args: never[]) => unknown
type CallOf<Table, C> = C extends keyof Table ? (Table[C] extends Call ? Table[C] : never) : never

export type RequestCall<C> = CallOf<Requests, C>
export type PushPayload<C> = Parameters<CallOf<Pushes, C>>

type Field<R, K> = K extends keyof R ? R[K] : unknown
type Packed<F extends readonly unknown[], R> = Partial<{ -readonly [I in keyof F]: Field<R, F[I]> }>

type MemberFunction<M> = M extends { kind: 'push'; channel: infer C }
  ? (listener: (...payload: PushPayload<C>) => void) => () => void
  : M extends { kind: 'send'; channel: infer C }
    ? (...args: Parameters<CallOf<Sends, C>>) => void
    : M extends { fields: infer F extends readonly string[]; channel: infer C }
      ? (...args: Packed<F, Parameters<RequestCall<C>>[0]>) => Promise<Awaited<ReturnType<RequestCall<C>>>>
      : M extends { channel: infer C }
        ? (...args: Parameters<RequestCall<C>>) => Promise<Awaited<ReturnType<RequestCall<C>>>>
        : never

/** The requests that change something in the open context, by namespace. */
export type ContextBridge = {
  readonly [N in keyof Table]: {
    readonly [M in keyof Table[N] as Table[N][M] extends { uses: string } ? M : never]: MemberFunction<
      Table[N][M]
    >
  }
}

/** The object `tarnForge` on the page's window: the page's only access to the host. */
export type TarnForgeBridge = {
  readonly [N in keyof Table]: {
    readonly [M in keyof Table[N]]: MemberFunction<Table[N][M]>
  }
} & {
  /**
   * The requests that change something in the open context, tied to the one that the user sees now. Call it when the
   * list, menu or dialog appears in which the user chooses, and use the result for that choice: the host refuses it if
   * another environment or folder has been opened since.
   */
  readonly currentContext: () => ContextBridge
  /** Sends the chosen title-bar menu item to the host. */
  readonly menuRelay: (channel: string, ...args: unknown[]) => void
  readonly onMenuCommand: (listener: (channel: string, args: unknown[]) => void) => () => void
  readonly platform: string
  /** The versions of the browser that draws the windows and of the host's Node. */
  readonly versions: { readonly shell: string; readonly runtime: string }
}
