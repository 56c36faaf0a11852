import type {
  ElementFilter,
  IndexElementRow,
  NameQuery,
  SourceSearchHit,
  SuggestedName,
} from '@tarn-forge/metadata-index/rows'
import type { IndexStats, IndexSummary, MetadataSearchReply } from './index-protocol'

export type { IndexSummary, MetadataSearchReply }

interface AotRootInfo {
  root: string
  /** The root is the application's own sample folder. */
  isDefault: boolean
}

/** A package folder and the model folders inside it. */
export interface ModelFolderEntry {
  name: string
  modules: string[]
}

/** Sent when the index of a root becomes usable, and when background work has changed it. */
type AotIndexedNotice = IndexStats | { background: true; tierComplete?: number; converged?: boolean }

export interface AotRequests {
  'aot:root': () => string
  'aot:rootInfo': () => AotRootInfo
  /** True if a folder was chosen. The switch continues in the background. */
  'aot:chooseRoot': () => boolean
  'aot:listModels': () => ModelFolderEntry[]
  'aot:summary': () => IndexSummary
  'aot:elements': (filter: ElementFilter) => { ready: boolean; elements: IndexElementRow[] }
  /** Empty while the index isn't ready. */
  'aot:suggestNames': (query: NameQuery) => SuggestedName[]
  /** The text of a file below the metadata root. */
  'aot:readFile': (relPath: string) => string
  'aot:reindex': () => unknown
  'aot:searchSources': (query: string, limit?: number) => { hits: SourceSearchHit[]; partial: boolean }
  'aot:searchQuery': (query: string, limit?: number) => MetadataSearchReply
}
export interface AotPushes {
  'aot:indexed': (notice: AotIndexedNotice) => void
}
