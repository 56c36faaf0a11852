/**
 * The host's API for the workbench page: one line per function, by namespace, member and channel.
 * The page's `tarnForge` object, its type and the host's router all come from this table.
 */

/**
 * What of the open context a request works on: the environment with its metadata folder ('server': with all settings of
 * its profile), the workspace folder (or what the explorer shows without one), or both.
 */
export type ContextUse = 'environment' | 'server' | 'workspace' | 'both'

/** A request with a response. With `fields`, the arguments are sent as one record under these names. */
export interface RequestMember {
  /**
   * The literal tells the three kinds apart: `memberFunction` chooses by it what the page's
   * function does, and the router's `contextUses` and the set of menu pushes filter by it. The
   * compiler allows reading `uses` only after a check for 'request', because the other two kinds
   * don't have it.
   */
  kind: 'request'
  /**
   * The router finds the handler by this string alone, and refuses a second handler for the same
   * one. Several members may still share a channel: `git.stage` and `git.stageAll` both reach
   * 'git:stage' and differ only in the record they send. The name need not follow the member's
   * path either, as `chat.respond` uses 'chat:approve', so look up a handler by the channel and
   * not by the member.
   */
  channel: string
  /** Marks a request that changes something it finds in the open context. See `change` below. */
  uses?: ContextUse
  /**
   * Position decides which argument gets which name: `git.commit('Fix', '/repo', 'main')` sends [{
   * message: 'Fix', root: '/repo', branch: 'main' }]. Reordering the names therefore changes the
   * meaning of existing calls. Arguments beyond the last name are dropped, and one that is left
   * out becomes an undefined field, which JSON omits. `fixed` has an effect only together with
   * this list, and `orEmpty` only without it.
   */
  fields?: readonly string[]
  /** Fields that this member always sends. */
  fixed?: Readonly<Record<string, unknown>>
  /** A missing or null first argument is sent as an empty record. */
  orEmpty?: boolean
}
/** A one-way message from the page to the host. */
interface SendMember {
  /**
   * Such a message carries no id, so the page learns neither a result nor a failure. When a
   * listener in the host throws, the router passes the error to its `report` function and goes on
   * with the next listener.
   */
  kind: 'send'
  /**
   * Unlike a request's channel, this one can have several listeners, which the router calls in the
   * order in which they were added. With no listener the message has no effect, and the page isn't
   * told.
   */
  channel: string
}
/** A subscription to messages that the host pushes. */
interface PushMember {
  /**
   * The page's function for this kind takes a listener and returns the function that removes it.
   * Subscribing sends nothing to the host, which pushes regardless of who listens. A push on a
   * channel that nothing in the page has listened to yet is dropped, not kept for a later
   * listener, so subscribe before asking for work whose pushes matter.
   */
  kind: 'push'
  /**
   * The prefix matters here: a push channel that starts with 'menu:' becomes part of
   * `menuPushChannels`, and `menuRelay` then delivers it within the page instead of sending it to
   * the host. 'menu:save' takes the short way, while 'files:written' would go out on the relay
   * channel. Renaming a channel to or from this prefix changes that path.
   */
  channel: string
}
/**
 * Code that walks the whole table widens its rows to this union and then narrows by `kind`. A
 * further kind also needs a case in `memberFunction`, whose switch has no default branch.
 */
export type BridgeMember = RequestMember | SendMember | PushMember

/**
 * The `const` type parameter keeps the literal, so the type of `request('aot:root').channel` is
 * 'aot:root' and not `string`, and types derived from the table can tell the channels apart. As
 * the row has no `uses`, the router calls the handler without comparing or keeping the open
 * context, and the bridge of a context leaves the member out.
 */
const request = <const C extends string>(channel: C) => ({ kind: 'request', channel }) as const
/**
 * A request that changes, sends, deletes or opens something that its arguments name only within the open context, such
 * as "the class Shared". It is refused if that context is no longer the one that the user saw, and keeps it until its end.
 * What names its own target (an absolute path, a session, a repository) is an ordinary request.
 */
const change = <const C extends string, const U extends ContextUse>(channel: C, uses: U) =>
  ({ kind: 'request', channel, uses }) as const
/**
 * The handler gets a single object instead of a list of arguments, so it doesn't depend on their
 * order. A row that needs constant values spreads this result and adds `fixed`, as
 * `git.unstageAll` does to share a channel with `git.unstage`. There is no `uses` here: these
 * calls name their own target, mostly through `root`, and run whichever context is open.
 */
const packed = <const C extends string, const F extends readonly string[]>(channel: C, ...fields: F) =>
  ({ kind: 'request', channel, fields }) as const
/**
 * Fits calls whose outcome the page doesn't need, such as `win.minimize`. The arguments keep their
 * positions, and undefined ones at the end are cut off. A function or symbol among them throws a
 * TypeError right in the calling code, whereas the same mistake in a request rejects its promise.
 */
const send = <const C extends string>(channel: C) => ({ kind: 'send', channel }) as const
/**
 * One name may serve both directions: 'build:state' is a request in `build.state` and a push in
 * `build.onState`. They don't collide, because the host looks up request handlers and the page
 * looks up push listeners in separate maps. The listener receives the payload as separate
 * arguments, in the order in which the host passed them.
 */
const push = <const C extends string>(channel: C) => ({ kind: 'push', channel }) as const

/**
 * Turning a row from `request` into `change` has effects on both sides: the member appears in the
 * bridges of `currentContext`, and the router keeps the context while the handler runs. The router
 * compares the context only if the page sent a number, which the plain member doesn't. `satisfies`
 * checks the rows without widening them, so the literal channel names survive. No namespace may be
 * called `currentContext`, `platform`, `versions`, `menuRelay` or `onMenuCommand`, because
 * `createBridge` writes those after the namespaces and would replace it.
 */
export const bridgeTable = {
  win: {
    minimize: send('win:minimize'),
    toggleMaximize: send('win:toggle-maximize'),
    close: send('win:close'),
    isMaximized: request('win:is-maximized'),
    onMaximizedChange: push('win:maximized-changed'),
  },
  lsp: {
    notify: send('xpp-lsp:notify'),
    request: request('xpp-lsp:request'),
    onDiagnostics: push('xpp-lsp:publishDiagnostics'),
    onRestarted: push('xpp-lsp:restarted'),
  },
  aot: {
    root: request('aot:root'),
    rootInfo: request('aot:rootInfo'),
    chooseRoot: change('aot:chooseRoot', 'environment'),
    listModels: request('aot:listModels'),
    summary: request('aot:summary'),
    elements: request('aot:elements'),
    suggestNames: request('aot:suggestNames'),
    readFile: change('aot:readFile', 'environment'),
    reindex: request('aot:reindex'),
    searchSources: request('aot:searchSources'),
    searchQuery: request('aot:searchQuery'),
    onIndexed: push('aot:indexed'),
  },
  scaffold: {
    generate: change('scaffold:generate', 'environment'),
    proposeName: request('scaffold:proposeName'),
    listMembers: request('scaffold:listMembers'),
    onMenuNewObject: push('menu:new-object'),
  },
  wizard: {
    lookUp: request('wizard:lookUp'),
    // These two only prepare the commit, but must be about the same folders.
    checkBasics: change('wizard:checkBasics', 'environment'),
    preview: change('wizard:preview', 'environment'),
    commit: change('wizard:commit', 'environment'),
  },
  events: {
    list: request('events:list'),
    handlerSignature: request('events:handlerSignature'),
    findHandlers: request('events:findHandlers'),
  },
  activeModel: {
    get: request('activemodel:get'),
    set: change('activemodel:set', 'environment'),
  },
  designer: {
    open: request('designer:open'),
    refresh: request('designer:refresh'),
    inspector: request('designer:inspector'),
    command: request('designer:command'),
    undo: request('designer:undo'),
    redo: request('designer:redo'),
    save: request('designer:save'),
    raw: request('designer:raw'),
    close: request('designer:close'),
  },
  status: {
    get: request('status:get'),
    logTail: request('status:logTail'),
    channelEntries: request('status:channelEntries'),
    onUpdate: push('status:update'),
  },
  file: {
    save: request('file:save'),
    onMenuSave: push('menu:save'),
    onMenuSaveAll: push('menu:save-all'),
  },
  files: {
    openDialog: request('files:open-dialog'),
    saveAsDialog: request('files:save-as-dialog'),
    documentPath: request('files:document-path'),
    overwritingOwner: request('files:overwriting-owner'),
    read: request('files:read'),
    confirm: request('files:confirm'),
    autoSave: request('files:auto-save'),
    recover: request('files:recover'),
    keepUnsaved: send('files:keep-unsaved'),
    dropUnsaved: send('files:drop-unsaved'),
    onAutoSaveChanged: push('files:auto-save-changed'),
    onUnsavedNotKept: push('files:unsaved-not-kept'),
    onWritten: push('files:written'),
    onMenuNewTextFile: push('menu:file-new-text'),
    onMenuNewFile: push('menu:file-new'),
    onMenuOpenFile: push('menu:file-open'),
    onMenuOpenPath: push('menu:workspace-open-file'),
    onMenuSaveAs: push('menu:file-save-as'),
    onMenuRevert: push('menu:file-revert'),
    onMenuCloseEditor: push('menu:file-close-editor'),
  },
  build: {
    state: request('build:state'),
    start: change('build:start', 'environment'),
    saveDirtyDone: request('build:save-dirty-done'),
    onOutput: push('build:output'),
    onState: push('build:state'),
    onFindings: push('build:findings'),
    onMenuBuild: push('menu:build-model'),
    onSaveDirty: push('build:save-dirty'),
  },
  deploy: {
    state: request('deploy:state'),
    sync: change('deploy:sync', 'server'),
    run: change('deploy:run', 'server'),
    cancel: request('deploy:cancel'),
    lastDeploy: request('deploy:last-deploy'),
    udeOptions: request('deploy:ude-options'),
    setUdeOptions: request('deploy:set-ude-options'),
    onState: push('deploy:state'),
    onMenuSync: push('menu:db-sync'),
    onMenuDeploy: push('menu:deploy'),
  },
  git: {
    status: packed('git:status', 'root'),
    commit: packed('git:commit', 'message', 'root', 'branch'),
    stage: packed('git:stage', 'paths', 'root', 'dropped'),
    stageAll: { ...packed('git:stage', 'root'), fixed: { all: true } },
    unstage: packed('git:unstage', 'paths', 'root'),
    unstageAll: { ...packed('git:unstage', 'root'), fixed: { all: true } },
    modified: packed('git:modified', 'paths', 'root'),
    discard: packed('git:discard', 'paths', 'root', 'modified'),
    branch: packed('git:branch', 'root'),
    checkout: packed('git:checkout', 'name', 'create', 'root'),
    deleteBranch: packed('git:delete-branch', 'name', 'root', 'tip'),
    unsharedCommits: packed('git:unshared-commits', 'root', 'name'),
    log: packed('git:log', 'root'),
    init: packed('git:init', 'root'),
    initPreview: packed('git:init-preview', 'root'),
    unsaved: packed('git:unsaved', 'paths', 'root'),
    metadataPath: request('git:metadata-path'),
    repository: request('git:repository'),
    onChanged: push('git:changed'),
  },
  gitRemote: {
    state: request('gitremote:state'),
    fetch: request('gitremote:fetch'),
    pull: request('gitremote:pull'),
    push: request('gitremote:push'),
    publish: request('gitremote:publish'),
    sync: request('gitremote:sync'),
    prefs: request('gitremote:prefs'),
    setAutoFetch: request('gitremote:setAutoFetch'),
    onEvent: push('gitremote:event'),
  },
  layout: {
    onToggleSidebar: push('menu:toggle-sidebar'),
    onToggleOutput: push('menu:toggle-output'),
    onToggleChat: push('menu:toggle-chat'),
    onToggleSecondary: push('menu:toggle-secondary'),
    onSplitEditor: push('menu:split-editor'),
    onResetLayout: push('menu:reset-layout'),
  },
  pkg: {
    create: change('package:create', 'environment'),
    chooseOutput: request('package:choose-output'),
    onProgress: push('package:progress'),
    onMenuPackage: push('menu:create-package'),
  },
  chat: {
    state: request('chat:state'),
    sessionScope: request('chat:sessionScope'),
    setApiKey: request('chat:setApiKey'),
    setModel: request('chat:setModel'),
    listModels: request('chat:listModels'),
    send: request('chat:send'),
    cancel: request('chat:cancel'),
    pendingApproval: request('chat:pendingApproval'),
    respond: request('chat:approve'),
    setAutoApprove: request('chat:setAutoApprove'),
    listSessions: request('chat:listSessions'),
    loadSession: request('chat:loadSession'),
    newSession: request('chat:newSession'),
    renameSession: request('chat:renameSession'),
    deleteSession: request('chat:deleteSession'),
    onStream: push('chat:stream'),
    onApproval: push('chat:approval'),
    onApprovalAnswered: push('chat:approvalAnswered'),
  },
  term: {
    profiles: request('term:profiles'),
    create: request('term:create'),
    write: request('term:write'),
    resize: request('term:resize'),
    dispose: request('term:dispose'),
    acknowledge: send('term:acknowledge'),
    onData: push('term:data'),
    onExit: push('term:exit'),
  },
  reportPreview: {
    probe: request('reportpreview:probe'),
    render: request('reportpreview:render'),
  },
  debug: {
    start: request('debug:start'),
    request: request('debug:request'),
    stop: request('debug:stop'),
    state: request('debug:state'),
    unsaved: request('debug:unsaved'),
    save: request('debug:save'),
    unbuilt: request('debug:unbuilt'),
    getBreakpoints: request('breakpoints:getAll'),
    syncBreakpoints: request('breakpoints:replaceAll'),
    onEvent: push('debug:event'),
    onState: push('debug:state'),
  },
  tests: {
    discover: request('test:discover'),
    start: change('testrun:start', 'environment'),
    cancel: request('testrun:cancel'),
    state: request('testrun:state'),
    onState: push('testrun:state'),
    onOutput: push('testrun:output'),
  },
  fsops: {
    list: request('fsops:list'),
    readFile: request('fsops:readFile'),
    createFile: change('fsops:createFile', 'workspace'),
    createFolder: change('fsops:createFolder', 'workspace'),
    rename: change('fsops:rename', 'workspace'),
    remove: change('fsops:remove', 'workspace'),
    reveal: request('fsops:reveal'),
    onChanged: push('fsops:changed'),
  },
  context: {
    get: request('context:get'),
    onChanged: push('context:changed'),
  },
  env: {
    list: request('env:list'),
    active: request('env:active'),
    setActive: request('env:set-active'),
    upsert: request('env:upsert'),
    acquireMetadata: change('env:acquire-metadata', 'server'),
    cancelAcquire: request('env:cancel-acquire'),
  },
  projects: {
    state: request('projects:state'),
    listModels: request('projects:listModels'),
    create: change('projects:create', 'both'),
    createAt: change('projects:createAt', 'both'),
    proposeLocation: request('projects:proposeLocation'),
    chooseLocation: request('projects:chooseLocation'),
    setActive: change('projects:setActive', 'workspace'),
    openFile: request('projects:openFile'),
    remove: change('projects:delete', 'workspace'),
    setProperties: change('projects:setProperties', 'workspace'),
    addElement: change('projects:addElement', 'both'),
    removeElement: change('projects:removeElement', 'workspace'),
    addElements: change('projects:addElements', 'both'),
    renameFolder: change('projects:renameFolder', 'workspace'),
    revealElement: request('projects:revealElement'),
    uiState: request('projects:uiState'),
    renameElement: change('projects:renameElement', 'both'),
    deleteElement: change('projects:deleteElement', 'both'),
    writeArtifact: change('projects:writeArtifact', 'workspace'),
    listArtifacts: request('projects:listArtifacts'),
    build: change('projects:build', 'both'),
    onMenuNewProject: push('menu:file-new-project'),
    onMenuOpenProject: push('menu:file-open-project'),
    onChanged: push('projects:changed'),
  },
  models: {
    list: request('models:list'),
    graph: request('models:graph'),
    create: change('models:create', 'environment'),
    update: change('models:update', 'environment'),
    addReference: change('models:addReference', 'environment'),
    removeReference: change('models:removeReference', 'environment'),
    delete: change('models:delete', 'environment'),
    onChanged: push('models:changed'),
  },
  modelRefs: {
    suggest: request('modelrefs:suggest'),
    depsView: request('modeldeps:view'),
    buildOrder: request('modeldeps:buildOrder'),
  },
  settings: {
    get: request('settings:get'),
    set: request('settings:set'),
    onChanged: push('settings:changed'),
  },
  lro: {
    list: request('lro:list'),
    cancel: request('lro:cancel'),
    onChanged: push('lro:changed'),
  },
  update: {
    state: request('update:state'),
    check: request('update:check'),
    download: request('update:download'),
    install: request('update:install'),
    onState: push('update:state'),
  },
  whatsNew: {
    pending: request('whatsNew:pending'),
    markSeen: request('whatsNew:markSeen'),
  },
  webLinks: {
    open: packed('weblinks:open', 'url'),
    base: request('weblinks:base'),
  },
  deployLedger: {
    list: { ...request('deployLedger:list'), orEmpty: true },
    reveal: request('deployLedger:reveal'),
    onChanged: push('deployLedger:changed'),
  },
  firstRun: {
    tourStatus: request('firstRun:tourStatus'),
    markTourDone: request('firstRun:markTourDone'),
  },
  workspace: {
    get: request('workspace:get'),
    set: request('workspace:set'),
    clear: request('workspace:clear'),
    choose: request('workspace:choose'),
    listRecent: request('workspace:listRecent'),
    clearRecent: request('workspace:clearRecent'),
    addRecent: request('workspace:addRecent'),
    onChanged: push('workspace:changed'),
  },
} as const satisfies Record<string, Record<string, BridgeMember>>

/** The two members of `tarnForge` outside every namespace. */
export const MENU_RELAY_CHANNEL = 'menu:relay'
/**
 * The first argument of this push is the channel of the menu row, and the row's own arguments
 * follow. A push with the arguments ['example', 1] makes `onMenuCommand` call its listener with
 * 'example' and [1]. Despite its prefix the name isn't in `menuPushChannels`, which is built from
 * the table's rows alone.
 */
export const MENU_COMMAND_CHANNEL = 'menu:command'

/** Used by the bridge script itself; `tarnForge` has no member for it. */
export const PAGE_ERROR_CHANNEL = 'page:error'

/** All members, without their namespaces. */
export const bridgeMembers: readonly BridgeMember[] = Object.values<Record<string, BridgeMember>>(
  bridgeTable,
).flatMap((members) => Object.values(members))

/** The pushes by which the older menu rows run in the page. The other rows share "menu:command". */
export const menuPushChannels: ReadonlySet<string> = new Set(
  bridgeMembers.flatMap(({ kind, channel }) =>
    kind === 'push' && channel.startsWith('menu:') ? channel : [],
  ),
)
