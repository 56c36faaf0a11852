import { messageOf } from '@tarn-forge/common/ipc-result'
import { TABLE_EVENTS } from '@tarn-forge/scaffolding'
import type { AotService } from '../aot/aot-service'
import { fieldsOf, optionalString } from '../bridge/arguments'
import type { HostContext } from '../host-context'
import type { EventsList } from './channels'
import { buildHandlerSignature } from './handler-signature'

const TABLE_TYPES: unknown[] = ['AxTable', 'AxTableExtension']

/** What the explorer shows and does below the "Events" of a class or table. */
export function startEventsService(
  { router }: Pick<HostContext, 'router'>,
  { aotIndexRequest }: Pick<AotService, 'aotIndexRequest'>,
): void {
  router.handle('events:list', async (_from, element) => {
    const { name, type } = fieldsOf(element)
    // The events of the platform are known without an index, so its absence is no failure.
    const found = await aotIndexRequest('delegates', { name: optionalString(name) }).catch(() => null)
    return { ok: true, ...composeEventsList(type, found ?? { ready: false, delegates: [] }) }
  })
  router.handle('events:handlerSignature', (_from, request) => buildHandlerSignature(request))
  router.handle('events:findHandlers', async (_from, query) => {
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

function composeEventsList(type: unknown, found: Pick<EventsList, 'ready' | 'delegates'>): EventsList {
  const isTable = TABLE_TYPES.includes(type)
  return { ...found, kind: isTable ? 'table' : 'class', frameworkEvents: isTable ? TABLE_EVENTS : [] }
}
