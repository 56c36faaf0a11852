// The host holds the designer sessions; a page sends intents and draws the snapshot of each response. The engine of a
// large element runs in a worker thread (`designer-opener.ts`). Both engines (`structured/` and `form/` in
// `packages/xml-metadata/designer/`) share their commands (`commands.ts`) and the undo history (`session.ts`).
//
// A save splices all edits into the text that was last read. When the file has changed, the new text is opened and the
// edits are repeated on it (`repeat-edits.ts`); those that no longer fit wait for the user's decision. The designer
// only warns about other elements that still use an old name (`rename-warnings.ts`), and about tables and fields that
// don't exist (`binding-warnings.ts`).
//
// A session follows its file or element when that is renamed, and ends with the last window that has it open. Unsaved
// edits are also kept as text in `Recovery/`, for the next page if this one or the host is lost.
import { Worker } from 'node:worker_threads'
import { type IpcResult, messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { mergeTexts } from '@tarn-forge/common/merge-texts'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import type { AotService } from '../aot/aot-service'
import { builtFile } from '../app-folder'
import type { Renamed } from '../explorer/channels'
import type { UnsavedTexts } from '../files/unsaved-texts'
import type { HostContext } from '../host-context'
import type { ShellWindow } from '../shell/desktop-shell'
import { whenPageIsGone } from '../shell/when-page-is-gone'
import type { WorkerThread } from '../workers/worker-client'
import type { DesignerSnapshot } from './channels'
import type { DesignerService } from './designer-service'
import type { MetadataAccess } from './related-elements'

interface Dependencies extends Pick<AotService, 'getAotRoot' | 'aotIndexRequest' | 'reindexFiles'> {
  unsavedTexts: Pick<UnsavedTexts<ShellWindow>, 'keep' | 'drop' | 'textsOf'>
  /** Starts the worker that runs the designers. */
  startThread?(): WorkerThread
}

interface Viewer {
  /** Whether the session had unsaved edits when the window last saw it. Only then does the window ask about them. */
  knowsOfEdits: boolean
  unsubscribe(): void
}

const CHARACTERS_PER_MS = 1000

const startDesignerThread = (): WorkerThread => new Worker(builtFile('designer-worker.mjs'))

/** Serves the designer panel. The service and its engines are loaded by the first request. */
export function startDesignerService(
  {
    router,
    openContext,
    status,
    changeFiles,
    runTextTask,
  }: Pick<HostContext, 'router' | 'openContext' | 'status' | 'changeFiles' | 'runTextTask'>,
  {
    getAotRoot,
    aotIndexRequest,
    reindexFiles,
    unsavedTexts,
    startThread = startDesignerThread,
  }: Dependencies,
) {
  let loading: Promise<DesignerService> | undefined
  let loaded: DesignerService | undefined
  /** By session id, the windows whose current page has opened the session and not closed it. */
  const viewers = new Map<string, Map<ShellWindow, Viewer>>()
  /** By session id, the window that has the session's edits in `unsavedTexts`, and the length of that text. */
  const kept = new Map<string, { window: ShellWindow; length: number }>()
  /** Sessions whose latest edit is about to be kept. */
  const waiting = new Set<string>()

  async function load() {
    const [{ createDesignerService }, { createDesignerOpener }, { findMissingReference }] = await Promise.all(
      [import('./designer-service'), import('./designer-opener'), import('../scaffold/check-change')],
    )
    const log = (line: string) => status.logLine('aot', line)
    const access: MetadataAccess = {
      getAotRoot,
      runTextTask,
      findElements: async (filter) => (await aotIndexRequest('elements', filter)).elements,
      log,
    }
    const openDesigner = createDesignerOpener(
      access,
      (member) => aotIndexRequest('memberUses', member),
      openContext.capture,
      startThread,
    )
    loaded = createDesignerService({
      getAotRoot,
      changeFiles,
      runTextTask,
      reindexFiles,
      openDesigner,
      captureContext: openContext.capture,
      fitsUnsavedText: ({ uri, oldText, newText }) =>
        unsavedTexts.textsOf(uri).every((text) => mergeTexts(oldText, newText, text) !== undefined),
      onWritten: (uri) => router.broadcast('files:written', uri),
      findMissingReference: (relPath, references) =>
        findMissingReference(aotIndexRequest, relPath, references),
      log,
    })
    return loaded
  }

  /** Every failure reaches the page as a refusal. */
  async function call<T>(operation: (service: DesignerService) => Promise<T>) {
    try {
      loading ??= load()
      return await operation(await loading)
    } catch (error) {
      return refuse(messageOf(error))
    }
  }

  async function edit(
    from: ShellWindow,
    request: unknown,
    operation: (service: DesignerService, sessionId: string) => Promise<IpcResult<DesignerSnapshot>>,
  ) {
    const sessionId = sessionIdOf(request)
    const result = await call((service) => operation(service, sessionId))
    if (result.ok) {
      noteSeen(from, sessionId, result)
      keepSoon(sessionId)
    }
    return result
  }

  /** Writing the XML of a large element takes a while, so quick edits share it. */
  function keepSoon(sessionId: string) {
    if (waiting.has(sessionId)) return
    waiting.add(sessionId)
    const delay = (kept.get(sessionId)?.length ?? 0) / CHARACTERS_PER_MS
    setTimeout(() => {
      waiting.delete(sessionId)
      keepUnsaved(sessionId).catch(reportUnexpected)
    }, delay)
  }

  /** If the page or the host ends without a question, the next page gets the edits as unsaved text. */
  async function keepUnsaved(sessionId: string) {
    if (!loading || !viewers.has(sessionId)) return
    const unsaved = await (await loading).unsavedText(sessionId)
    const window = findEditor(sessionId)
    // What was kept before is better than nothing.
    if (unsaved === undefined || (unsaved && !window)) return
    if (!unsaved || kept.get(sessionId)?.window !== window) dropUnsaved(sessionId)
    if (!unsaved || !window) return
    kept.set(sessionId, { window, length: unsaved.text.length })
    unsavedTexts.keep(window, unsaved, unsavedKey(sessionId))
  }

  function dropUnsaved(sessionId: string) {
    const keeper = kept.get(sessionId)?.window
    if (keeper) unsavedTexts.drop(keeper, unsavedKey(sessionId))
    kept.delete(sessionId)
  }

  function noteSeen(window: ShellWindow, sessionId: string, snapshot: DesignerSnapshot) {
    const viewer = viewers.get(sessionId)?.get(window)
    if (viewer) viewer.knowsOfEdits = (snapshot.formState ?? snapshot.state).dirty
  }

  /** Returns a window that knows of the session's unsaved edits. */
  function findEditor(sessionId: string, except?: ShellWindow) {
    const windows = [...(viewers.get(sessionId) ?? [])]
    return windows.find(([window, { knowsOfEdits }]) => knowsOfEdits && window !== except)?.[0]
  }

  function addViewer(sessionId: string, window: ShellWindow) {
    const windows = viewers.get(sessionId) ?? new Map<ShellWindow, Viewer>()
    viewers.set(sessionId, windows)
    if (windows.has(window)) return
    const unsubscribe = whenPageIsGone(window, () => void removeViewer(sessionId, window))
    windows.set(window, { knowsOfEdits: false, unsubscribe })
  }

  /** A session ends with its last window, and unsaved edits with the last window that knows of them. */
  async function removeViewer(sessionId: string, window: ShellWindow) {
    const windows = viewers.get(sessionId)
    const viewer = windows?.get(window)
    if (!windows || !viewer) return
    viewer.unsubscribe()
    windows.delete(window)
    if (kept.get(sessionId)?.window === window) kept.delete(sessionId)
    if (windows.size === 0) {
      viewers.delete(sessionId)
      await call((service) => service.close(sessionId))
    } else if (findEditor(sessionId)) keepSoon(sessionId)
    else await call((service) => service.discardEdits(sessionId))
  }

  router.handle('designer:open', async (from, request) => {
    const relPath = optionalString(fieldsOf(request).relPath) ?? ''
    const result = await openContext.keep(() => call((service) => service.open(relPath)))
    if (!result.ok) return result
    addViewer(result.sessionId, from)
    noteSeen(from, result.sessionId, result)
    return result
  })
  router.handle('designer:refresh', async (from, request) => {
    const sessionId = sessionIdOf(request)
    const result = await call((service) => service.refresh(sessionId, fieldsOf(request).revision))
    if (!result.ok) return result
    if (result.reloaded) {
      noteSeen(from, sessionId, result.reloaded)
      if (kept.has(sessionId)) keepSoon(sessionId)
    }
    return findEditor(sessionId, from) ? { ...result, isKeptByOtherWindow: true } : result
  })
  router.handle('designer:command', (from, request) =>
    edit(from, request, (service, sessionId) => service.command(sessionId, fieldsOf(request).intent)),
  )
  router.handle('designer:undo', (from, request) =>
    edit(from, request, (service, sessionId) => service.undo(sessionId)),
  )
  router.handle('designer:redo', (from, request) =>
    edit(from, request, (service, sessionId) => service.redo(sessionId)),
  )
  router.handle('designer:save', async (from, request) => {
    const sessionId = sessionIdOf(request)
    const result = await call((service) => service.save(sessionId, fieldsOf(request).restoreFile === true))
    if (result.ok) {
      noteSeen(from, sessionId, result)
      await keepUnsaved(sessionId)
    }
    return result
  })
  router.handle('designer:inspector', (_from, request) =>
    call((service) => service.inspector(sessionIdOf(request), nodeIdOf(request))),
  )
  router.handle('designer:raw', (_from, request) =>
    call((service) => service.raw(sessionIdOf(request), nodeIdOf(request))),
  )
  router.handle('designer:close', async (from, request) => {
    const sessionId = sessionIdOf(request)
    if (kept.get(sessionId)?.window === from) dropUnsaved(sessionId)
    await removeViewer(sessionId, from)
    return { ok: true }
  })

  return {
    /** Lets the open designers of a renamed file or folder save under the new name. */
    followRename(renamed: Renamed) {
      loaded?.followRename(renamed)
      for (const sessionId of kept.keys()) keepSoon(sessionId)
    },
  }
}

const unsavedKey = (sessionId: string) => `designer:${sessionId}`
const sessionIdOf = (request: unknown) => String(fieldsOf(request).sessionId)
const nodeIdOf = (request: unknown) => String(fieldsOf(request).nodeId)
