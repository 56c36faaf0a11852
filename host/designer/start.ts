import { type IpcResult, messageOf, refuse } from '@tarn-forge/common/ipc-result'
import type { AotService } from '../aot/aot-service'
import { fieldsOf, optionalString } from '../bridge/arguments'
import type { HostContext } from '../host-context'
import type { ShellWindow } from '../shell/desktop-shell'
import type { DesignerSnapshot } from './channels'
import type { DesignerService } from './designer-service'

type Index = Pick<AotService, 'getAotRoot' | 'aotIndexRequest' | 'reindexFiles'>

/** Serves the designer panel. The service and its engines are loaded by the first request. */
export function startDesignerService(
  { router, status }: Pick<HostContext, 'router' | 'status'>,
  { getAotRoot, aotIndexRequest, reindexFiles }: Index,
): void {
  let loading: Promise<DesignerService> | undefined
  /** By session id, the window that made the last change, until some window opens the session and sees it. */
  const lastEditors = new Map<string, ShellWindow>()
  /** By session id, the windows that have opened the session. */
  const viewers = new Map<string, Set<ShellWindow>>()

  async function load() {
    const { createDesignerService } = await import('./designer-service')
    return createDesignerService({
      getAotRoot,
      reindexFiles,
      findElements: async (filter) => (await aotIndexRequest('elements', filter)).elements,
      log: (line) => status.logLine('aot', line),
    })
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
    if (result.ok) lastEditors.set(sessionId, from)
    return result
  }

  function close(sessionId: string) {
    lastEditors.delete(sessionId)
    viewers.delete(sessionId)
    return call((service) => service.close(sessionId))
  }

  /** A window asks about unsaved edits before it closes, so those that remain were discarded by the user. */
  function closeAbandonedSessions() {
    const abandoned = [...viewers].filter(([, windows]) => ![...windows].some(({ isOpen }) => isOpen))
    return Promise.all(abandoned.map(([sessionId]) => close(sessionId)))
  }

  router.handle('designer:open', async (from, request) => {
    await closeAbandonedSessions()
    const result = await call((service) => service.open(optionalString(fieldsOf(request).relPath) ?? ''))
    if (!result.ok) return result
    lastEditors.delete(result.sessionId)
    viewers.set(result.sessionId, (viewers.get(result.sessionId) ?? new Set<ShellWindow>()).add(from))
    return result
  })
  router.handle('designer:refresh', (_from, request) =>
    call((service) => service.refresh(sessionIdOf(request))),
  )
  router.handle('designer:command', (from, request) =>
    edit(from, request, (service, sessionId) => service.command(sessionId, fieldsOf(request).intent)),
  )
  router.handle('designer:undo', (from, request) =>
    edit(from, request, (service, sessionId) => service.undo(sessionId)),
  )
  router.handle('designer:redo', (from, request) =>
    edit(from, request, (service, sessionId) => service.redo(sessionId)),
  )
  router.handle('designer:save', (_from, request) => call((service) => service.save(sessionIdOf(request))))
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
    if (editor?.isOpen && editor !== from) return { ok: true }
    return close(sessionId)
  })
}

const sessionIdOf = (request: unknown) => String(fieldsOf(request).sessionId)
const nodeIdOf = (request: unknown) => String(fieldsOf(request).nodeId)
