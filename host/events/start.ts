import { messageOf } from '@tarn-forge/common/ipc-result'
import { isRecord } from '@tarn-forge/common/is-record'
import { TABLE_EVENTS } from '@tarn-forge/scaffolding'
import type { AotService } from '../aot/aot-service'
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
    const { name, type } = isRecord(element) ? element : {}
    // The events of the platform are known without an index, so its absence is no failure.
    const found = await aotIndexRequest('delegates', { name: text(name) }).catch(() => null)
    return { ok: true, ...composeEventsList(type, found ?? { ready: false, delegates: [] }) }
  })
  router.handle('events:handlerSignature', (_from, request) => buildHandlerSignature(request))
  router.handle('events:findHandlers', async (_from, query) => {
    const { attribute, target, event, subTarget } = isRecord(query) ? query : {}
    try {
      const found = await aotIndexRequest('findEventHandlers', {
        attribute: text(attribute),
        target: text(target),
        event: text(event),
        subTarget: text(subTarget),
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

const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
