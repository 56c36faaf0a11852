// The messages between the index service and the index worker. Types only, because the page imports them too.
import type {
  DiscoveredTestClass,
  ElementDelegate,
  ElementFilter,
  ElementQuery,
  EventHandlerHit,
  EventHandlerQuery,
  FoundElement,
  FoundMethod,
  IndexElementRow,
  IndexModelReference,
  IndexModelRow,
  MemberKind,
  MemberUses,
  MetadataSearchHit,
  ModelTypeCount,
  NameQuery,
  ReindexStats,
  SourceSearchHit,
  SuggestedName,
  TieredIndexResult,
  TierProgress,
} from '@tarn-forge/metadata-index/rows'
import type { WorkerReply } from '../workers/worker-messages'

/** Row counts of the index. */
export interface IndexCounts {
  files: number
  elements: number
  methods: number
  enumValues: number
}

export interface IndexStats extends IndexCounts {
  durationMs: number
  /** The stored index was complete; a sweep for changes follows. */
  cached: boolean
  /** The index is usable, but not all tiers are done. */
  partial?: boolean
  /** Set in a reply that is sent after tier 1. */
  tier?: 1
  /** An interrupted index was continued. */
  resumed?: boolean
  dbPath?: string
  /** Read errors of files and folders. After an early reply, "index-tier-complete" reports them instead. */
  unreadable?: string[]
}

export interface IndexSummary {
  ready: boolean
  root: string
  modelTypes: ModelTypeCount[]
  /** Why there is no index or, if it is ready, why background indexing has stopped. */
  error?: string
  /** This field and `models` are present only when the worker produced the summary. */
  tier4Complete?: boolean
  models?: IndexModelRow[]
}

export interface ModelGraphReply {
  ready: boolean
  models: IndexModelRow[]
  references: IndexModelReference[]
}

/** `partial` is true until all source code has been indexed. */
export interface MetadataSearchReply {
  hits: MetadataSearchHit[]
  partial: boolean
  error?: string
}

interface TestsReply {
  ready: boolean
  classes: DiscoveredTestClass[]
  truncated: boolean
  partial: boolean
  error?: string
}

export interface IndexRunRequest {
  root: string
  /** Without it the index is kept in memory. */
  dbPath?: string
  /** Starts from an empty index, whatever is stored. */
  forceFull?: boolean
  /** Whether to reply after tier 1. By default, only large roots get an early reply. */
  earlyReply?: boolean
  /** 1 to 4. */
  stopAfterTier?: number
}

/** The stored index of a root that is no longer open. A request with this field as `closedIndex` reads it. */
export interface ClosedIndex {
  root: string
  dbPath: string
}

/** The arguments and the result of each request to the worker. */
export interface IndexWorkerMethods {
  index: { args: IndexRunRequest; result: IndexStats }
  summary: { args: object; result: IndexSummary }
  elements: { args: ElementFilter; result: { ready: boolean; elements: IndexElementRow[] } }
  /** For each query, the best match of exactly that name, or null. */
  lookup: { args: { queries?: ElementQuery[] }; result: { elements: (IndexElementRow | null)[] } }
  suggestNames: { args: NameQuery; result: { names: SuggestedName[] } }
  findElements: { args: { name: string }; result: FoundElement[] }
  findMethods: { args: { name: string; limit: number }; result: FoundMethod[] }
  /** Rescans the given packages or the whole root, and resumes background work that has stopped. */
  reindex: { args: { packages?: string[] }; result: ReindexStats }
  searchSources: {
    args: { search?: string; limit?: number; model?: string }
    result: { hits: SourceSearchHit[]; partial: boolean }
  }
  /** The elements that use a part of another element. The list is cut off for names that are very common. */
  memberUses: {
    args: { kind: MemberKind; owner: string; name: string }
    result: MemberUses
  }
  /** The elements that name this one. The list is cut off for names that are very common. */
  elementUses: { args: { type: string; name: string }; result: MemberUses }
  /** In the filter language. */
  searchQuery: { args: { search?: string; limit?: number }; result: MetadataSearchReply }
  modelGraph: { args: object; result: ModelGraphReply }
  /** `partial` is true until all source code has been indexed. */
  delegates: {
    args: { name?: string }
    result: { ready: boolean; partial: boolean; delegates: ElementDelegate[] }
  }
  findEventHandlers: {
    args: Partial<EventHandlerQuery>
    result: { hits: EventHandlerHit[]; partial: boolean }
  }
  tests: { args: { model?: string; limit?: number }; result: TestsReply }
  references: {
    args: { name?: string; limit?: number }
    result: { ready: boolean; hits: SourceSearchHit[] }
  }
  names: { args: { search?: string; limit?: number }; result: { ready: boolean; hits: IndexElementRow[] } }
  /** Reindexes these files, or those of them that have changed. The paths are relative to the root. */
  indexFiles: {
    args: { paths?: string[]; onlyChanged?: boolean }
    result: { indexed: number; total: number }
  }
  counts: { args: object; result: IndexCounts }
  /** Closes the index and ends the thread. */
  shutdown: { args: object; result: { closed: true } }
}

export type IndexWorkerEvent =
  | ({ type: 'progress'; files: number; phase: 'index' } & TierProgress)
  | { type: 'progress'; files: number; phase: 'reindex'; tier?: undefined }
  | ({ type: 'index-tier-complete'; tier: number; converged: boolean } & Omit<TieredIndexResult, 'tier'> &
      IndexCounts)
  | { type: 'index-persisted'; dbPath: string; megabytes: string }
  | { type: 'index-resumed'; files: number; dbPath: string }
  | ({ type: 'reindexed' } & ReindexStats)
  /** With `stopped`, background work has failed and stays unfinished until it is resumed. */
  | { type: 'reindex-error'; error: string; stopped?: true }

export type IndexWorkerMessage = WorkerReply | IndexWorkerEvent
