import { fsPathToCanonicalUri } from '@tarn-forge/common/canonical-file-uri'
import { type IpcResult, messageOf, type Refusal, refuse } from '@tarn-forge/common/ipc-result'
import { createTaskQueue } from '@tarn-forge/common/task-queue'
import { textHash } from '@tarn-forge/common/text-hash'
import { fieldsOf, isNonEmptyString, isRecord } from '@tarn-forge/common/type-guards'
import { type DesignerResult, refuseUnknownNode } from '@tarn-forge/xml-metadata/designer/result'
import { type ElementReference, typesNamedBy } from '@tarn-forge/xml-metadata/new-parts'
import type { ChangeFiles } from '../disk/change-files'
import { relativeInside } from '../disk/inside'
import { readTextIfExists } from '../disk/regular-file'
import { readTextFile, stripByteOrderMark } from '../disk/text-file'
import type { OpenContextStore } from '../environment/open-context'
import type { ElementRename, FolderChange } from '../explorer/channels'
import { pathAfterRename } from '../explorer/renamed-path'
import type { UnsavedText } from '../files/channels'
import { saveText } from '../files/save-text'
import { hasConflictMarkers } from '../git/conflict-markers'
import { waitForGit } from '../git/wait-for-git'
import type { MissingReference } from '../scaffold/channels'
import { missingReferenceMessage } from '../scaffold/check-change'
import type { RunTextTask } from '../text-tasks/text-tasks'
import type { DesignerHistoryState, DesignerSaveResult, DesignerSnapshot, OpenedDesigner } from './channels'
import type { DesignerHandle, DesignerOpener } from './designer-opener'
import { resolveElementPath } from './element-paths'
import type { UncheckedIntent } from './intent-fields'

export interface DesignerServiceIo {
  /** "" while there is no metadata root. */
  getAotRoot(): string
  changeFiles: ChangeFiles
  runTextTask: RunTextTask
  log(line: string): void
  openDesigner: DesignerOpener
  captureContext: OpenContextStore['capture']
  /** Returns the first of the elements that the model of the open one can't use. */
  findMissingReference(
    relPath: string,
    references: readonly ElementReference[],
  ): Promise<MissingReference | undefined>
  /** Paths relative to the metadata root. */
  reindexFiles(relPaths: string[]): Promise<{ indexed: number }>
}

export type DesignerService = ReturnType<typeof createDesignerService>

interface HostedDesignerSession {
  sessionId: string
  relPath: string
  /** Resolved at open. It stays when the metadata root changes. */
  absPath: string
  /** Runs work in the context in which the element was opened. */
  inContext<T>(work: () => T): T
  designer: DesignerHandle
  /** The depth of the undo stack at the last save, or `UNREACHABLE`. */
  savedPoint: number
  revision: number
  /** What the file held at open or after the last save, without its byte-order mark. */
  diskText: string
  /** Set if the element was renamed since: the designer's own document keeps the old name until it is loaded again. */
  rename?: Pick<ElementRename, 'oldName' | 'newName'>
}

/** The saved point after an edit has replaced the part of the history that led to the saved state. */
const UNREACHABLE = -1

/** Holds the open designer sessions of all windows. An operation may reject, for example for an unknown session. */
export function createDesignerService(io: DesignerServiceIo) {
  const entries = new Map<string, HostedDesignerSession>()
  let lastId = 0
  /** Runs operations in the order of their requests, so that a save can't overtake an edit that waits for the index. */
  const enqueue = createTaskQueue()

  function withEntry<T>(
    sessionId: string,
    operation: (entry: HostedDesignerSession) => T | Promise<T>,
  ): Promise<T> {
    return enqueue(() => {
      const entry = entries.get(sessionId)
      if (!entry) throw new Error(`unknown designer session "${sessionId}"`)
      return entry.inContext(() => operation(entry))
    })
  }

  async function load(relPath: string, absPath: string) {
    let diskText: string
    try {
      diskText = await readTextFile(absPath)
    } catch (error) {
      return refuse(`cannot read file: ${messageOf(error)}`)
    }
    if (hasConflictMarkers(diskText)) return refuse(unmergedMessage(relPath))
    const opened = await io.openDesigner(relPath, diskText)
    return opened.ok ? { ok: true as const, designer: opened.value, diskText } : opened
  }

  /** Replaces the session's edits and history by what the file holds. */
  async function reload(entry: HostedDesignerSession): Promise<Refusal | undefined> {
    const loaded = await load(entry.relPath, entry.absPath)
    if (!loaded.ok) return loaded
    entry.designer.close()
    const { designer, diskText } = loaded
    const revision = entry.revision + 1
    Object.assign(entry, { designer, savedPoint: 0, revision, diskText, rename: undefined })
    return undefined
  }

  async function open(relPath: string): Promise<IpcResult<OpenedDesigner>> {
    const absPath = resolveElementPath(io.getAotRoot(), relPath)
    const live = [...entries.values()].find((entry) => entry.absPath === absPath)
    if (live) {
      const isCurrent = historyOf(live).dirty || !isOutdated(live)
      // It keeps its id, because another window may show it.
      const refusal =
        isCurrent && !live.designer.isLost() ? undefined : await live.inContext(() => reload(live))
      return refusal ?? openReply(live)
    }
    const loaded = await load(relPath, absPath)
    if (!loaded.ok) return loaded
    const entry = {
      sessionId: `d${++lastId}`,
      relPath,
      absPath,
      inContext: io.captureContext(),
      designer: loaded.designer,
      savedPoint: 0,
      revision: 0,
      diskText: loaded.diskText,
    }
    entries.set(entry.sessionId, entry)
    return openReply(entry)
  }

  async function refresh(
    entry: HostedDesignerSession,
    seenRevision: unknown,
  ): Promise<IpcResult<{ reloaded?: OpenedDesigner; conflict?: string }>> {
    let conflict: string | undefined
    const { dirty } = historyOf(entry)
    if (isGone(entry) || isUnmerged(entry) || (dirty && hasChangedOnDisk(entry))) {
      conflict = conflictMessage(entry)
    } else if (!dirty && isOutdated(entry)) {
      const refusal = await reload(entry)
      if (refusal) return refusal
    }
    if (!entry.designer.isLost() && (await entry.designer.call('recheck'))) entry.revision++
    const reloaded = entry.revision === seenRevision ? undefined : await describeSession(entry)
    return { ok: true, reloaded, conflict }
  }

  /** Edits made while the file has conflicts could never be saved, so the first one is refused. */
  async function edit(entry: HostedDesignerSession, work: () => Promise<DesignerResult>) {
    if (!historyOf(entry).dirty && isUnmerged(entry)) return refuse(conflictMessage(entry))
    return editReply(entry, await work())
  }

  async function write(entry: HostedDesignerSession) {
    const saved = await entry.designer.call('serialize')
    if (!saved.ok) return saved
    const conflict = await io.changeFiles(async () => {
      await waitForGit(entry.absPath)
      // A rename may have come first.
      const text = await withCurrentName(entry, saved.xml)
      if (hasChangedOnDisk(entry)) return conflictMessage(entry)
      saveText(entry.absPath, text)
      entry.diskText = text
      return undefined
    })
    if (conflict) return refuse(conflict, 'conflict')
    io.log(`designer saved ${entry.absPath}`)
    entry.savedPoint = depthOf(entry)
    entry.revision++
    return { ok: true as const, entry, issues: saved.issues }
  }

  async function withCurrentName({ rename }: HostedDesignerSession, xml: string): Promise<string> {
    return rename ? io.runTextTask('renameElement', xml, rename.oldName, rename.newName) : xml
  }

  async function reindex(absPath: string): Promise<{ reindexed: number; warning?: string }> {
    const root = io.getAotRoot()
    const relPath = root && relativeInside(root, absPath)
    try {
      return { reindexed: relPath ? (await io.reindexFiles([relPath])).indexed : 0 }
    } catch (error) {
      return { reindexed: 0, warning: messageOf(error) }
    }
  }

  return {
    open: (relPath: string) => enqueue(() => open(relPath)),

    refresh: (sessionId: string, seenRevision: unknown) =>
      withEntry(sessionId, (entry) => refresh(entry, seenRevision)),

    inspector: (sessionId: string, nodeId: string) =>
      withEntry(sessionId, async ({ designer }) => {
        const inspector = await designer.call('inspector', nodeId)
        return inspector ? { ok: true as const, inspector } : refuseUnknownNode(nodeId)
      }),

    command: (sessionId: string, intent: unknown) =>
      withEntry(sessionId, async (entry) => {
        if (!isRecord(intent)) return refuse('a command intent is required')
        const missingReference = await io.findMissingReference(
          entry.relPath,
          referencesIn(intent, entry.relPath),
        )
        if (missingReference)
          return { ...refuse(missingReferenceMessage(missingReference)), missingReference }
        return edit(entry, async () => {
          const isBelowSavedPoint = depthOf(entry) < entry.savedPoint
          const result = await entry.designer.call('execute', intent)
          if (result.ok && isBelowSavedPoint) entry.savedPoint = UNREACHABLE
          return result
        })
      }),

    undo: (sessionId: string) =>
      withEntry(sessionId, (entry) => edit(entry, () => entry.designer.call('undo'))),
    redo: (sessionId: string) =>
      withEntry(sessionId, (entry) => edit(entry, () => entry.designer.call('redo'))),

    async save(sessionId: string): Promise<DesignerSaveResult> {
      const written = await withEntry(sessionId, write)
      if (!written.ok) return written
      // Edits go on while the index is busy, so the snapshot is taken afterwards.
      const { entry, issues } = written
      const indexed = await reindex(entry.absPath)
      const snapshot = await enqueue(() => entry.designer.call('snapshot', historyOf(entry)))
      return { ok: true, issues, ...indexed, ...snapshot }
    },

    /** Returns what a save would write, or null without unsaved edits. Undefined if a save would be refused. */
    unsavedText: (sessionId: string) =>
      withEntry(sessionId, async (entry): Promise<UnsavedText | null | undefined> => {
        if (!historyOf(entry).dirty) return null
        const saved = await entry.designer.call('serialize')
        if (!saved.ok) return undefined
        const text = await withCurrentName(entry, saved.xml)
        const { absPath, diskText } = entry
        return { uri: fsPathToCanonicalUri(absPath), text, diskHash: textHash(diskText) }
      }),

    /** Lets the sessions of a renamed file or folder save under the new name. Call it before anything else is saved. */
    followRename(renamed: NonNullable<FolderChange['renamed']>) {
      const { element } = renamed
      for (const entry of entries.values()) {
        const newPath = pathAfterRename(renamed, entry.absPath)
        if (newPath === null) continue
        entry.absPath = newPath
        entry.relPath = relativeInside(io.getAotRoot(), entry.absPath)?.replaceAll('\\', '/') ?? entry.relPath
        if (!element || textHash(entry.diskText) !== element.oldHash) continue
        entry.diskText = stripByteOrderMark(readTextIfExists(entry.absPath) ?? '')
        entry.rename = { oldName: entry.rename?.oldName ?? element.oldName, newName: element.newName }
      }
    },

    raw: (sessionId: string, nodeId: string) =>
      withEntry(sessionId, async ({ designer }) => {
        const xml = await designer.call('rawXml', nodeId)
        return xml.ok ? { ok: true as const, xml: xml.value } : xml
      }),

    /** Goes back to what the file holds. If that can't be loaded, the edits stay. */
    discardEdits: (sessionId: string) =>
      withEntry(sessionId, async (entry) => {
        if (historyOf(entry).dirty) await reload(entry)
      }),

    close: (sessionId: string) =>
      enqueue(() => {
        entries.get(sessionId)?.designer.close()
        entries.delete(sessionId)
        return { ok: true as const }
      }),
  }
}

/** Only what an edit names anew is checked: real elements name some that their models don't reference. */
function referencesIn(
  { kind, key, value, properties }: UncheckedIntent,
  relPath: string,
): ElementReference[] {
  const named =
    kind === 'set-property' ? { [String(key)]: value } : kind === 'add-node' ? fieldsOf(properties) : {}
  const [, , type = ''] = relPath.split(/[\\/]/)
  return Object.entries(named).flatMap(([property, name]) => {
    const types = typesNamedBy(type, property)
    return types && isNonEmptyString(name) ? [{ name, types }] : []
  })
}

async function openReply(entry: HostedDesignerSession): Promise<IpcResult<OpenedDesigner>> {
  return { ok: true, ...(await describeSession(entry)) }
}

async function describeSession(entry: HostedDesignerSession): Promise<OpenedDesigner> {
  const { sessionId, relPath, designer, rename } = entry
  const content = await designer.call('content', historyOf(entry))
  return { sessionId, relPath, ...content, name: rename?.newName ?? content.name }
}

async function editReply(
  entry: HostedDesignerSession,
  result: DesignerResult,
): Promise<IpcResult<DesignerSnapshot>> {
  if (!result.ok) return result
  entry.revision++
  return { ok: true, ...(await entry.designer.call('snapshot', historyOf(entry))) }
}

function historyOf(entry: HostedDesignerSession): DesignerHistoryState {
  const depth = depthOf(entry)
  return {
    canUndo: depth > 0,
    canRedo: entry.designer.depths().redo > 0,
    dirty: depth !== entry.savedPoint,
    revision: entry.revision,
  }
}

function depthOf({ designer }: HostedDesignerSession): number {
  return designer.depths().undo
}

function unmergedMessage(relPath: string): string {
  return `${relPath} has merge conflicts — resolve them in the editor first`
}

function conflictMessage(entry: HostedDesignerSession): string {
  if (isUnmerged(entry)) return unmergedMessage(entry.relPath)
  return isGone(entry)
    ? `${entry.relPath} was renamed or deleted — restore it under this name to save your edits`
    : `${entry.relPath} changed on disk — undo your edits to load the new version`
}

function isGone({ absPath }: HostedDesignerSession): boolean {
  return readTextIfExists(absPath) === null
}

function isUnmerged({ absPath }: HostedDesignerSession): boolean {
  return hasConflictMarkers(readTextIfExists(absPath) ?? '')
}

/** Whether the designer should load the file again. */
function isOutdated(entry: HostedDesignerSession): boolean {
  return entry.rename !== undefined || hasChangedOnDisk(entry)
}

function hasChangedOnDisk({ absPath, diskText }: HostedDesignerSession): boolean {
  const text = readTextIfExists(absPath)
  return text === null || stripByteOrderMark(text) !== diskText
}
