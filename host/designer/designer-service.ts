import { fsPathToCanonicalUri } from '@tarn-forge/common/canonical-file-uri'
import { type IpcResult, messageOf, type Refusal, refuse } from '@tarn-forge/common/ipc-result'
import { createKeyedTaskQueue } from '@tarn-forge/common/task-queue'
import { textHash } from '@tarn-forge/common/text-hash'
import { fieldsOf, isNonEmptyString, isRecord } from '@tarn-forge/common/type-guards'
import { type DesignerResult, refuseUnknownNode } from '@tarn-forge/xml-metadata/designer/result'
import { typesNamedBy } from '@tarn-forge/xml-metadata/named-elements'
import type { ElementReference } from '@tarn-forge/xml-metadata/new-parts'
import type { ChangeFiles } from '../disk/change-files'
import { relativeInside } from '../disk/inside'
import { readTextIfExists } from '../disk/regular-file'
import { retrySave } from '../disk/retry-if-locked'
import { readTextFile, stripByteOrderMark } from '../disk/text-file'
import type { OpenContextStore } from '../environment/open-context'
import type { Renamed } from '../explorer/channels'
import { pathAfterRename } from '../explorer/renamed-path'
import type { UnsavedText } from '../files/channels'
import { saveText } from '../files/save-text'
import { hasConflictMarkers, unmergedMessage } from '../git/conflict-markers'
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
  /** Whether the change can be added to the text that editors have of the file and haven't saved. */
  fitsUnsavedText(change: { uri: string; oldText: string; newText: string }): boolean
  /** Called after a save, before the next change of a file. */
  onWritten(uri: string): void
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
  revision: number
  /** What the file held when it was last read or written, without its byte-order mark. */
  diskText: string
}

/** Holds the open designer sessions of all windows. An operation may reject, for example for an unknown session. */
export function createDesignerService(io: DesignerServiceIo) {
  const entries = new Map<string, HostedDesignerSession>()
  let lastId = 0
  /**
   * Runs the operations of one session in the order of their requests, so that a save can't overtake an edit that waits
   * for the index. Sessions don't wait for each other: a save may have to wait until a pull has ended.
   */
  const enqueue = createKeyedTaskQueue<string>()
  /** By path, so that an element that is opened twice at once gets one session. */
  const enqueueOpen = createKeyedTaskQueue<string>()

  function withEntry<T>(
    sessionId: string,
    operation: (entry: HostedDesignerSession) => T | Promise<T>,
  ): Promise<T> {
    return enqueue(sessionId, () => {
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

  /** Loads the file again. Its designer gets the edits and history of the former one, unless they are to be discarded. */
  async function reload(entry: HostedDesignerSession, keepsEdits: boolean): Promise<Refusal | undefined> {
    const loaded = await load(entry.relPath, entry.absPath)
    if (!loaded.ok) return loaded
    const { designer, diskText } = loaded
    if (keepsEdits && !entry.designer.isLost()) {
      try {
        await designer.call('repeatHistory', await entry.designer.call('recordedHistory'))
      } catch (error) {
        designer.close()
        throw error
      }
    }
    entry.designer.close()
    Object.assign(entry, { designer, diskText, revision: entry.revision + 1 })
    return undefined
  }

  /** Takes over what the file holds now. Returns why that isn't possible; the session then stays as it was. */
  async function follow(entry: HostedDesignerSession): Promise<string | undefined> {
    if (!hasChangedOnDisk(entry) && !entry.designer.isLost()) return undefined
    const refusal = await reload(entry, true)
    if (!refusal) return undefined
    if (isGone(entry)) return `${entry.relPath} was renamed or deleted — Save creates it again`
    if (isUnmerged(entry)) return refusal.reason
    return `${entry.relPath} has changed and can't be loaded — correct it in the editor, your edits are kept: ${refusal.reason}`
  }

  async function open(relPath: string, absPath: string): Promise<IpcResult<OpenedDesigner>> {
    const findLive = () => [...entries.values()].find((entry) => entry.absPath === absPath)
    for (let live = findLive(); live; live = findLive()) {
      const reply = await enqueue(live.sessionId, () => reopen(live, absPath))
      if (reply) return reply
    }
    const loaded = await load(relPath, absPath)
    if (!loaded.ok) return loaded
    const entry = {
      sessionId: `d${++lastId}`,
      relPath,
      absPath,
      inContext: io.captureContext(),
      designer: loaded.designer,
      revision: 0,
      diskText: loaded.diskText,
    }
    entries.set(entry.sessionId, entry)
    return openReply(entry)
  }

  /** Returns undefined if the session was closed or renamed while this waited for its earlier operations. */
  async function reopen(
    live: HostedDesignerSession,
    absPath: string,
  ): Promise<IpcResult<OpenedDesigner> | undefined> {
    if (!entries.has(live.sessionId) || live.absPath !== absPath) return undefined
    // It keeps its id, because another window may show it. Edits are shown even if the file can't be loaded.
    const conflict = await live.inContext(() => follow(live))
    return conflict !== undefined && !isDirty(live) ? refuse(conflict) : openReply(live)
  }

  async function refresh(
    entry: HostedDesignerSession,
    seenRevision: unknown,
  ): Promise<IpcResult<{ reloaded?: OpenedDesigner; conflict?: string }>> {
    const conflict = await follow(entry)
    if (!entry.designer.isLost() && (await entry.designer.call('recheck'))) entry.revision++
    const reloaded = entry.revision === seenRevision ? undefined : await describeSession(entry)
    return { ok: true, reloaded, conflict }
  }

  /** Edits made while the file has conflicts could never be saved, so the first one is refused. */
  async function edit(entry: HostedDesignerSession, work: () => Promise<DesignerResult>) {
    if (!isDirty(entry) && isUnmerged(entry)) return refuse(unmergedMessage(entry.relPath))
    return editReply(entry, await work())
  }

  async function write(entry: HostedDesignerSession, restoreFile: boolean) {
    for (;;) {
      const { unrepeated } = entry.designer.editState()
      if (unrepeated > 0) return refuse(undecidedMessage(entry.relPath, unrepeated))
      const saved = await entry.designer.call('serialize')
      if (!saved.ok) return saved
      const saveElement = async () => {
        await waitForGit(entry.absPath)
        // A rename may have come first, too.
        const isRestored = restoreFile && isGone(entry)
        if (!isRestored && hasChangedOnDisk(entry)) return 'changed'
        const { relPath, absPath, diskText: oldText } = entry
        const change = { uri: fsPathToCanonicalUri(absPath), oldText, newText: saved.xml }
        if (!io.fitsUnsavedText(change)) return refuse(typedMessage(relPath))
        try {
          entry.diskText = saveText(absPath, saved.xml, undefined, isRestored)
        } catch (error) {
          // Another program may have written the file during the save.
          if (!isRestored && hasChangedOnDisk(entry)) return 'changed'
          throw error
        }
        io.onWritten(change.uri)
        return undefined
      }
      const obstacle = await retrySave(() => io.changeFiles(saveElement))
      if (obstacle === 'changed') {
        const conflict = await follow(entry)
        if (conflict !== undefined) return refuse(conflict, 'conflict')
        continue
      }
      if (obstacle) return obstacle
      io.log(`designer saved ${entry.absPath}`)
      await entry.designer.call('markSaved')
      entry.revision++
      return { ok: true as const, entry, issues: saved.issues }
    }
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
    async open(relPath: string) {
      const absPath = resolveElementPath(io.getAotRoot(), relPath)
      return enqueueOpen(absPath, () => open(relPath, absPath))
    },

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
        return edit(entry, () => entry.designer.call('execute', intent))
      }),

    undo: (sessionId: string) =>
      withEntry(sessionId, (entry) => edit(entry, () => entry.designer.call('undo'))),
    redo: (sessionId: string) =>
      withEntry(sessionId, (entry) => edit(entry, () => entry.designer.call('redo'))),

    /** `restoreFile` also creates a deleted file again. */
    async save(sessionId: string, restoreFile = false): Promise<DesignerSaveResult> {
      const written = await withEntry(sessionId, (entry) => write(entry, restoreFile))
      if (!written.ok) return written
      // Edits go on while the index is busy, so the snapshot is taken afterwards.
      const { entry, issues } = written
      const indexed = await reindex(entry.absPath)
      const snapshot = await enqueue(sessionId, () => entry.designer.call('snapshot', historyOf(entry)))
      return { ok: true, issues, ...indexed, ...snapshot }
    },

    /** Returns the text with all edits, or null without unsaved ones. Undefined if they can't be written as they are. */
    unsavedText: (sessionId: string) =>
      withEntry(sessionId, async (entry): Promise<UnsavedText | null | undefined> => {
        if (!isDirty(entry)) return null
        // After a rename, the text must have the new name.
        await follow(entry)
        const saved = await entry.designer.call('serializeWithUnrepeated')
        if (!saved.ok) return undefined
        const { absPath, diskText, designer } = entry
        // Edits that wait are based on an earlier text. With no valid hash, an editor won't save them over the current one.
        const diskHash = designer.editState().unrepeated > 0 ? '' : textHash(diskText)
        return { uri: fsPathToCanonicalUri(absPath), text: saved.xml, diskHash }
      }),

    /** Lets the sessions of a renamed file or folder save under the new name. Call it before anything else is saved. */
    followRename(renamed: Renamed) {
      for (const entry of entries.values()) {
        const newPath = pathAfterRename(renamed, entry.absPath)
        if (newPath === null) continue
        entry.absPath = newPath
        entry.relPath = relativeInside(io.getAotRoot(), entry.absPath)?.replaceAll('\\', '/') ?? entry.relPath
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
        if (isDirty(entry)) await reload(entry, false)
      }),

    close: (sessionId: string) =>
      enqueue(sessionId, () => {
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
  const { sessionId, relPath, designer } = entry
  return { sessionId, relPath, ...(await designer.call('content', historyOf(entry))) }
}

async function editReply(
  entry: HostedDesignerSession,
  result: DesignerResult,
): Promise<IpcResult<DesignerSnapshot>> {
  if (!result.ok) return result
  entry.revision++
  return { ok: true, ...(await entry.designer.call('snapshot', historyOf(entry))) }
}

function historyOf({ designer, revision }: HostedDesignerSession): DesignerHistoryState {
  const { canUndo, canRedo, dirty } = designer.editState()
  return { canUndo, canRedo, dirty, revision }
}

function isDirty({ designer }: HostedDesignerSession): boolean {
  return designer.editState().dirty
}

function undecidedMessage(relPath: string, count: number): string {
  const edits = count === 1 ? 'an edit waits' : `${count} edits wait`
  return `${relPath} has changed, and ${edits} for your decision — apply or discard what the designer lists, then save`
}

function typedMessage(relPath: string): string {
  return `${relPath} has unsaved text in an editor at the same place — save that first, the designer then adds its edits`
}

function isGone({ absPath }: HostedDesignerSession): boolean {
  return readTextIfExists(absPath) === null
}

function isUnmerged({ absPath }: HostedDesignerSession): boolean {
  return hasConflictMarkers(readTextIfExists(absPath) ?? '')
}

function hasChangedOnDisk({ absPath, diskText }: HostedDesignerSession): boolean {
  const text = readTextIfExists(absPath)
  return text === null || stripByteOrderMark(text) !== diskText
}
