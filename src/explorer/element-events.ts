import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import type { ElementDelegate, IndexElementRow } from '@tarn-forge/metadata-index/rows'
import type { FrameworkEvent } from '@tarn-forge/scaffolding'
import type { FoundHandlers, HandlerSignatureRequest } from '../../host/events/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import type { MenuRow } from '../widgets/context-menu'
import { messageNode, type TreeNode } from '../widgets/tree'
import { showExplorerMenu } from './explorer-menu'

type Open = (relPath: string, line?: number) => void

const NOTICE_MS = 1800
const EVENT_TYPES = ['AxClass', 'AxClassExtension', 'AxTable', 'AxTableExtension']

/** Elements of these types have something to subscribe to. */
export const isEventCapableType = (type: string) => EVENT_TYPES.includes(type)

export function eventsNode(element: IndexElementRow, open: Open): TreeNode {
  return {
    key: 'events',
    label: 'Events',
    rowClass: 'tree-message',
    children: () => loadEvents(element, open),
  }
}

async function loadEvents(element: IndexElementRow, open: Open): Promise<TreeNode[]> {
  const { name, type, file_path } = element
  const list = await bridge.events.list({ name, type }).catch((error) => refuse(messageOf(error)))
  if (!list.ok) return [messageNode(`events unavailable: ${list.reason ?? 'unknown error'}`)]
  const { ready, kind, frameworkEvents, delegates } = list
  if (frameworkEvents.length + delegates.length === 0)
    return [messageNode(ready ? 'no events or delegates' : 'index unavailable — no delegates')]

  // What extends a table handles the events of that table: `tableStr(CustTable.Extension)` doesn't compile.
  const targetName = type === 'AxTableExtension' ? name.split('.')[0]! : name
  const eventNode = (
    label: string,
    tooltip: string,
    menu: Omit<EventMenu, 'label' | 'element'>,
  ): TreeNode => ({
    key: label,
    label,
    tooltip,
    activate: () => open(file_path),
    openMenu: (x, y) => showEventMenu({ ...menu, label: menu.eventName ?? label, element: name }, x, y, open),
  })
  return [
    ...frameworkEvents.map((event) =>
      eventNode(frameworkLabel(event), event.sourceMethod ? `wraps ${event.sourceMethod}` : event.eventType, {
        eventName: event.name,
        signature: { source: 'framework', targetName, eventName: event.name, family: 'table' },
        handlers: { attribute: 'DataEventHandler', target: targetName, event: event.eventType },
      }),
    ),
    ...delegates.map(({ name: delegate, signature, params }: ElementDelegate) =>
      eventNode(`${delegate} (delegate)`, signature || delegate, {
        signature: { source: 'delegate', targetName, delegate, delegateParams: params, targetKind: kind },
        handlers: { attribute: 'SubscribesTo', target: targetName, event: delegate },
      }),
    ),
  ]
}

function frameworkLabel({ name, argsType, preCommitOnly }: FrameworkEvent): string {
  return `${name} (${argsType ?? 'sender only'})${preCommitOnly ? ' — pre-commit' : ''}`
}

interface EventMenu {
  element: string
  label: string
  eventName?: string
  signature: HandlerSignatureRequest
  handlers: { attribute: string; target: string; event: string }
}

function showEventMenu({ element, label, signature, handlers }: EventMenu, x: number, y: number, open: Open) {
  showExplorerMenu(x, y, [
    { label: `Copy event handler method (${label})`, run: copySignature },
    { label: `Find event handlers (${label})`, run: findHandlers },
  ])

  async function copySignature() {
    try {
      const answer = await bridge.events.handlerSignature(signature)
      if (!answer.ok) throw new Error(answer.reason ?? 'unknown error')
      await navigator.clipboard.writeText(answer.signature)
      showEventNotice(x, y, 'event handler signature copied')
    } catch (error) {
      showEventNotice(x, y, `copy failed: ${messageOf(error)}`)
    }
  }

  async function findHandlers() {
    const answer = await bridge.events.findHandlers(handlers).catch((error) => refuse(messageOf(error)))
    const title: MenuRow = { label: `Handlers for ${element} › ${label}`, enabled: false }
    const rows = answer.ok
      ? handlerRows(answer, open)
      : [{ label: `unavailable: ${answer.reason ?? 'unknown error'}`, enabled: false }]
    showExplorerMenu(x, y, [title, ...rows], 'aot-event-handlers')
  }
}

function handlerRows({ hits, partial }: FoundHandlers, open: Open): MenuRow[] {
  const messages = [
    ...(partial ? ['source index still building — results may be partial'] : []),
    ...(hits.length === 0 ? ['no handlers found'] : []),
  ]
  return [
    ...messages.map((label) => ({ label, enabled: false })),
    ...hits.map(({ methodName, filePath, line }) => ({
      label: `${methodName} — ${filePath}`,
      tooltip: filePath,
      run: () => open(filePath, line ?? undefined),
    })),
  ]
}

/** A word beside the pointer that goes away by itself. */
function showEventNotice(x: number, y: number, text: string) {
  document.getElementById('aot-event-notice')?.remove()
  const notice = h('div', { id: 'aot-event-notice', className: 'menu', role: 'status' }, text)
  notice.style.left = `${x}px`
  notice.style.top = `${y}px`
  document.body.append(notice)
  setTimeout(() => notice.remove(), NOTICE_MS)
}
