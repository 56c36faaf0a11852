type LanguageServerState = 'down' | 'attaching' | 'connected'
export type LanguageFeatures = 'full' | 'degraded-no-binding'

export interface StatusProgress {
  files: number
  /** Files per second. */
  rate: number
  /** 0 to 99; null while no total is known. */
  percent: number | null
  etaSeconds: number | null
  /** 1 to 4 for tiered indexing; null for a plain file count. */
  tier: number | null
  label: string | null
}

export interface CompileSummary {
  module: string
  errors: number
  warnings: number
  durationMs: number
  /** Set when the build was cancelled or failed, which can happen without any counted error. */
  unsuccessful?: boolean
}

/** The state of the index, the language server, the compiler and the AOS; null means not known yet. */
export interface StatusSnapshot {
  aot: {
    root: string
    ready: boolean
    /** Why there is no index or, if it is ready, why background indexing has stopped. */
    failure?: string
    indexing: boolean
    elements: number
    methods: number
    cached: boolean | null
    lastIndexedAt: string | null
    progress: StatusProgress | null
    dbPath: string | null
  }
  lsp: {
    state: LanguageServerState
    retryCount: number
    dbAttached: boolean | null
    lastError: string | null
    languageFeatures: LanguageFeatures | null
  }
  compile: {
    xppcPath: string | null
    packagesPath: string | null
    lastCompile: CompileSummary | null
    building: string | null
  }
  aos: {
    baseUrl: string | null
    reachable: boolean | null
  }
}

export interface StatusChannelEntry {
  ts: string
  level: string
  msg: string
  opId?: string
  correlationIds?: string[]
}

export interface StatusRequests {
  'status:get': () => StatusSnapshot
  'status:logTail': (channel: string, lines?: number) => string[]
  'status:channelEntries': (channel: string, lines?: number) => StatusChannelEntry[]
}
export interface StatusPushes {
  'status:update': (snapshot: StatusSnapshot) => void
}
