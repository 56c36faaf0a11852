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

  router.handle('designer:open', async (_from, request) => {
    const result = await call((service) => service.open(optionalString(fieldsOf(request).relPath) ?? ''))
    if (result.ok) lastEditors.delete(result.sessionId)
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
    lastEditors.delete(sessionId)
    return call((service) => service.close(sessionId))
  })
}

const sessionIdOf = (request: unknown) => String(fieldsOf(request).sessionId)
const nodeIdOf = (request: unknown) => String(fieldsOf(request).nodeId)
