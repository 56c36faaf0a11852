import type { IpcResult } from '@tarn-forge/common/ipc-result'

export interface UpdateSnapshot {
  /** "manual" is the permanent state of a portable copy, which can't update itself. */
  state: 'idle' | 'checking' | 'available' | 'downloading' | 'ready' | 'manual' | 'error'
  currentVersion: string
  latestVersion: string | null
  /** The time of the last check that reached the feed. */
  checkedAt: string | null
  error: string | null
  /** The releases page; set only for a portable copy. */
  manualUrl: string | null
  downloadPercent: number | null
}

export interface WhatsNewInfo {
  /** True if the user hasn't seen the notes of the running version. */
  pending: boolean
  version: string
  lastSeenVersion: string | null
  markdown: string | null
  source: 'file' | 'fallback' | null
}

export interface UpdateRequests {
  'update:state': () => UpdateSnapshot
  'update:check': () => UpdateSnapshot
  'update:download': () => IpcResult & { manualUrl?: string }
  /** The result is `canceled` if the user keeps a window with unsaved edits open. */
  'update:install': () => IpcResult
  /** Notes that were already seen are returned only with `includeSeen`. */
  'whatsNew:pending': (options?: { includeSeen: boolean }) => WhatsNewInfo
  'whatsNew:markSeen': () => IpcResult & { version: string }
}

export interface UpdatePushes {
  'update:state': (snapshot: UpdateSnapshot) => void
}
