/*
 * Answers the page's requests about events by combining the fixed list of table events with what
 * the metadata index knows. Listing degrades to the fixed part when the index fails, a handler
 * search reports the failure, and signatures are generated without the index.
 */
import { messageOf } from '@tarn-forge/common/ipc-result'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import { TABLE_EVENTS } from '@tarn-forge/scaffolding'
import type { AotService } from '../aot/aot-service'
import type { HostContext } from '../host-context'
import type { EventsList } from './channels'
import { buildHandlerSignature } from './handler-signature'

/**
 * Typed as unknown so that `includes` accepts the unchecked `type` of a request.
 */
const TABLE_TYPES: unknown[] = ['AxTable', 'AxTableExtension']

/** Serves the explorer's "Events" node of a class or table: its events, their handlers and handler stubs. */
export function startEventsService(
  { router }: Pick<HostContext, 'router'>,
  { aotIndexRequest }: Pick<AotService, 'aotIndexRequest'>,
): void {
  router.handle('events:list', async (_from, element) => {
    const { name, type } = fieldsOf(element)
    // Framework events don't need the index, so they are listed even when it isn't ready.
    const found = await aotIndexRequest('delegates', { name: optionalString(name) }).catch(() => null)
    // `partial` is true in the fallback because delegates may exist that couldn't be looked up.
    return { ok: true, ...composeEventsList(type, found ?? { ready: false, partial: true, delegates: [] }) }
  })
  router.handle('events:handlerSignature', (_from, request) => buildHandlerSignature(request))
  router.handle('events:findHandlers', async (_from, query) => {
    // Only these four fields are passed on, so a page can't slip in others, such as a `limit`.
    const { attribute, target, event, subTarget } = fieldsOf(query)
    try {
      const found = await aotIndexRequest('findEventHandlers', {
        attribute: optionalString(attribute),
        target: optionalString(target),
        event: optionalString(event),
        subTarget: optionalString(subTarget),
      })
      return { ok: true, ...found }
    } catch (error) {
      return { ok: false, reason: messageOf(error), hits: [], partial: false }
    }
  })
}

/**
 * Any type outside `TABLE_TYPES`, even a missing one, is treated as a class and gets no framework
 * events.
 */
function composeEventsList(
  type: unknown,
  found: Pick<EventsList, 'ready' | 'partial' | 'delegates'>,
): EventsList {
  const isTable = TABLE_TYPES.includes(type)
  return { ...found, kind: isTable ? 'table' : 'class', frameworkEvents: isTable ? TABLE_EVENTS : [] }
}
