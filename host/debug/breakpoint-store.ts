import { basename } from 'node:path'
import { canonicalFileUriKey } from '@tarn-forge/common/canonical-file-uri'
import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { fieldsOf, isNonEmptyString, isRecord } from '@tarn-forge/common/type-guards'
import { createStateFile } from '../disk/state-file'
import type { Renamed } from '../explorer/channels'
import { uriAfterRename } from '../explorer/renamed-path'
import type { BreakpointsSnapshot, StoredBreakpoint } from './channels'

const BREAKPOINTS_STORE_VERSION = 1
const MAX_FILES = 2000
const MAX_BREAKPOINTS_PER_FILE = 500
const MAX_TEXT_FIELD = 2000
const MAX_ID_LENGTH = 128

export type BreakpointStore = ReturnType<typeof createBreakpointStore>

/** Keeps the breakpoints across restarts. A file that is damaged or can't be written is logged and never fatal. */
export function createBreakpointStore(path: string, log: (line: string) => void) {
  const file = createStateFile(path)
  let generatedIds = 0
  /** Undefined until the file was found and read: it may be locked or missing only for a moment. */
  let files: Map<string, StoredBreakpoint[]> | undefined
  /** Whether a page may have an empty list because the file was missing. */
  let wasMissing = false
  let problem: string | undefined
  try {
    load()
  } catch (error) {
    report(`${messageOf(error)} — until it can, no breakpoints are shown or stored`)
  }

  return {
    /** Why the stored breakpoints are missing at the start, for the user. */
    problem,

    /** Throws while the file can't be read. */
    snapshot,

    replaceAll(payload: unknown) {
      if (!isRecord(payload)) return refuse('breakpoints payload must be an object')
      if (!isRecord(payload.files)) return refuse('breakpoints payload must carry a files record')
      // The page may have loaded an empty list, which must not replace the stored one.
      const isOutdated = (!files || wasMissing) && load().size > 0
      wasMissing = false
      if (isOutdated) return refuse('there are stored breakpoints that were not loaded')
      files = sanitizeFiles(payload.files, MAX_FILES)
      save()
      return { ok: true as const }
    },

    /** The pages do the same a little later, and may end before that. */
    followRename(renamed: Renamed) {
      const known = files ?? new Map<string, StoredBreakpoint[]>()
      const moved = [...known].map(([uri, list]) => [uriAfterRename(renamed, uri) ?? uri, list] as const)
      if (moved.every(([uri]) => known.has(uri))) return
      files = new Map(moved)
      save()
    },
  }

  function report(text: string) {
    problem = text
    log(`[breakpoints] ${text}`)
  }

  function save() {
    try {
      file.writeSync(snapshot())
    } catch (error) {
      log(`[breakpoints] save failed: ${messageOf(error)}`)
    }
  }

  function snapshot(): BreakpointsSnapshot {
    const stored = load()
    wasMissing ||= !files
    return { version: BREAKPOINTS_STORE_VERSION, files: Object.fromEntries(stored) }
  }

  function load(): Map<string, StoredBreakpoint[]> {
    if (files) return files
    const content = file.read()
    if (content.kind === 'missing') return new Map()
    if (content.kind === 'unreadable')
      throw new Error(`${basename(path)} can't be read: ${messageOf(content.error)}`, {
        cause: content.error,
      })
    if (content.kind === 'damaged') {
      const original = content.backupPath
        ? `was preserved at ${basename(content.backupPath)}`
        : 'could not be moved aside'
      report(
        `${basename(path)} was unreadable (${messageOf(content.error)}) — the original ${original} and the store was reset`,
      )
    }
    const stored = content.kind === 'loaded' ? fieldsOf(content.value).files : undefined
    files = sanitizeFiles(fieldsOf(stored), Number.POSITIVE_INFINITY)
    return files
  }

  function sanitizeFiles(listsByUri: Record<string, unknown>, maxFiles: number) {
    const sanitized = new Map<string, StoredBreakpoint[]>()
    for (const [uri, entries] of Object.entries(listsByUri)) {
      if (sanitized.size >= maxFiles) break
      const key = canonicalFileUriKey(uri)
      if (key === '' || !Array.isArray(entries)) continue
      const list = entries.flatMap((entry) => sanitizeBreakpoint(entry) ?? [])
      if (list.length > 0) sanitized.set(key, list.slice(0, MAX_BREAKPOINTS_PER_FILE))
    }
    return sanitized
  }

  function sanitizeBreakpoint(entry: unknown): StoredBreakpoint | null {
    const { id, line, programLine, enabled, ...texts } = fieldsOf(entry)
    if (!isLine(line)) return null
    const breakpoint: StoredBreakpoint = {
      id: isNonEmptyString(id) ? id.slice(0, MAX_ID_LENGTH) : `bp-main-${++generatedIds}`,
      line: Math.floor(line),
      enabled: enabled !== false,
    }
    if (isLine(programLine)) breakpoint.programLine = Math.floor(programLine)
    for (const field of ['condition', 'hitCondition', 'logMessage'] as const) {
      const text = texts[field]
      if (isNonEmptyString(text)) breakpoint[field] = text.slice(0, MAX_TEXT_FIELD)
    }
    return breakpoint
  }
}

function isLine(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 1
}
