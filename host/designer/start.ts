import { Worker } from 'node:worker_threads'
import { type IpcResult, messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import type { AotService } from '../aot/aot-service'
import { builtFile } from '../app-folder'
import type { FolderChange } from '../explorer/channels'
import type { UnsavedTexts } from '../files/unsaved-texts'
import type { HostContext } from '../host-context'
import type { ShellWindow } from '../shell/desktop-shell'
import { whenPageIsGone } from '../shell/when-page-is-gone'
import type { WorkerThread } from '../workers/worker-client'
import type { DesignerSnapshot } from './channels'
import type { DesignerService } from './designer-service'
import type { MetadataAccess } from './related-elements'

interface Dependencies extends Pick<AotService, 'getAotRoot' | 'aotIndexRequest' | 'reindexFiles'> {
  unsavedTexts: Pick<UnsavedTexts<ShellWindow>, 'keep' | 'drop'>
  /** Starts the worker that runs the designers. */
  startThread?(): WorkerThread
}

const CHARACTERS_PER_MS = 1000

const startDesignerThread = (): WorkerThread => new Worker(builtFile('designer-worker.mjs'))

/** Serves the designer panel. The service and its engines are loaded by the first request. */
export function startDesignerService(
  {
    router,
    status,
    changeFiles,
    runTextTask,
  }: Pick<HostContext, 'router' | 'status' | 'changeFiles' | 'runTextTask'>,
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
  /** By session id, the window that made the last change, until some window opens the session and sees it. */
  const lastEditors = new Map<string, ShellWindow>()
  /** By session id, the windows whose current page has opened the session. */
  const viewers = new Map<string, Set<ShellWindow>>()
  /** By session id, the window that has the session's edits in `unsavedTexts`, and the length of that text. */
  const kept = new Map<string, { window: ShellWindow; length: number }>()
  /** Sessions whose latest edit is about to be kept. */
  const waiting = new Set<string>()

  async function load() {
    const [{ createDesignerService }, { createDesignerOpener }] = await Promise.all([
      import('./designer-service'),
      import('./designer-opener'),
    ])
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
      startThread,
    )
    loaded = createDesignerService({ getAotRoot, changeFiles, runTextTask, reindexFiles, openDesigner, log })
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
      lastEditors.set(sessionId, from)
      keepSoon(from, sessionId)
    }
    return result
  }

  /** Writing the XML of a large element takes a while, so quick edits share it. */
  function keepSoon(window: ShellWindow, sessionId: string) {
    if (waiting.has(sessionId)) return
    waiting.add(sessionId)
    const delay = (kept.get(sessionId)?.length ?? 0) / CHARACTERS_PER_MS
    setTimeout(() => {
      waiting.delete(sessionId)
      keepUnsaved(window, sessionId).catch(reportUnexpected)
    }, delay)
  }

  /** If the page or the host ends without a question, the next page gets the edits as unsaved text. */
  async function keepUnsaved(window: ShellWindow, sessionId: string) {
    const isViewing = () => viewers.get(sessionId)?.has(window)
    if (!loading || !isViewing()) return
    const unsaved = await (await loading).unsavedText(sessionId)
    // What was kept before is better than nothing.
    if (unsaved === undefined || !isViewing()) return
    if (unsaved === null || kept.get(sessionId)?.window !== window) dropUnsaved(sessionId)
    if (!unsaved) return
    kept.set(sessionId, { window, length: unsaved.text.length })
    unsavedTexts.keep(window, unsaved, unsavedKey(sessionId))
  }

  function dropUnsaved(sessionId: string) {
    const keeper = kept.get(sessionId)?.window
    if (keeper) unsavedTexts.drop(keeper, unsavedKey(sessionId))
    kept.delete(sessionId)
  }

  function close(sessionId: string) {
    lastEditors.delete(sessionId)
    viewers.delete(sessionId)
    kept.delete(sessionId)
    return call((service) => service.close(sessionId))
  }

  /** A session ends with its last page. Edits that the user hasn't discarded are in `unsavedTexts`. */
  function addViewer(sessionId: string, window: ShellWindow) {
    const windows = viewers.get(sessionId) ?? new Set()
    viewers.set(sessionId, windows)
    if (windows.has(window)) return
    windows.add(window)
    whenPageIsGone(window, () => {
      windows.delete(window)
      if (lastEditors.get(sessionId) === window) lastEditors.delete(sessionId)
      const [other] = windows
      if (!other) void close(sessionId)
      else if (kept.get(sessionId)?.window === window) keepSoon(other, sessionId)
    })
  }

  router.handle('designer:open', async (from, request) => {
    const result = await call((service) => service.open(optionalString(fieldsOf(request).relPath) ?? ''))
    if (!result.ok) return result
    lastEditors.delete(result.sessionId)
    addViewer(result.sessionId, from)
    return result
  })
  router.handle('designer:refresh', async (_from, request) => {
    const sessionId = sessionIdOf(request)
    const result = await call((service) => service.refresh(sessionId, fieldsOf(request).revision))
    if (result.ok && result.reloaded) lastEditors.delete(sessionId)
    return result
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
    const result = await call((service) => service.save(sessionId))
    if (result.ok) await keepUnsaved(from, sessionId)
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
    const editor = lastEditors.get(sessionId)
    // A window can't ask about edits that it hasn't seen, so the session stays for the window that made them.
    if (editor && editor !== from) return { ok: true }
    dropUnsaved(sessionId)
    return close(sessionId)
  })

  return {
    /** Lets the open designers of a renamed file or folder save under the new name. */
    followRename(renamed: NonNullable<FolderChange['renamed']>) {
      loaded?.followRename(renamed)
      for (const [sessionId, { window }] of kept) keepSoon(window, sessionId)
    },
  }
}

const unsavedKey = (sessionId: string) => `designer:${sessionId}`
const sessionIdOf = (request: unknown) => String(fieldsOf(request).sessionId)
const nodeIdOf = (request: unknown) => String(fieldsOf(request).nodeId)
