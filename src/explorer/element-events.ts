/*
 * Builds the "Events" branch below an element, with its framework events and delegates. Both sorts
 * are fetched together when the branch's children are requested, then converted to one common
 * shape that already holds the requests for the two menu actions. The rows and menus therefore
 * need not know which sort they show. Failed requests end as message rows, disabled menu entries
 * or a short notice.
 */
import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import type { ElementDelegate, IndexElementRow } from '@tarn-forge/metadata-index/rows'
import type { FrameworkEvent } from '@tarn-forge/scaffolding'
import type { FoundHandlers, HandlerSignatureRequest } from '../../host/events/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import type { MenuRow } from '../widgets/context-menu'
import { messageNode, type TreeNode } from '../widgets/tree'
import { showExplorerMenu } from './explorer-menu'

type Open = (relPath: string, line?: number, takesFocus?: boolean) => void

const NOTICE_MS = 1800
/**
 * Compared exactly, including case, unlike the patterns that choose icons.
 */
const EVENT_TYPES = ['AxClass', 'AxClassExtension', 'AxTable', 'AxTableExtension']

/** Whether elements of this type have events or delegates. */
export const isEventCapableType = (type: string) => EVENT_TYPES.includes(type)

export function eventsNode(element: IndexElementRow, open: Open): TreeNode {
  return {
    key: 'events',
    label: 'Events',
    rowClass: 'tree-message',
    children: () => loadEvents(element, open),
  }
}

interface ElementEvent {
  /** The name used in menus and titles. */
  name: string
  /**
   * Doubles as the key of the tree row, so it has to differ between the events of one element.
   */
  label: string
  tooltip: string
  signature: HandlerSignatureRequest
  /**
   * What a handler search looks for; `event` is the event type for a framework event but the plain
   * name for a delegate.
   */
  handlers: { attribute: string; target: string; event: string }
}

async function loadEvents(element: IndexElementRow, open: Open): Promise<TreeNode[]> {
  const { name, type, file_path } = element
  // A rejected call becomes a reply that isn't `ok`, so the check below covers both kinds of
  // failure.
  const list = await bridge.events.list({ name, type }).catch((error) => refuse(messageOf(error)))
  if (!list.ok) return [messageNode(`events unavailable: ${list.reason ?? 'unknown error'}`)]
  const { ready, partial, kind, frameworkEvents, delegates } = list
  const notice = ready && partial ? [messageNode('index still building — delegates may be missing')] : []
  // While the index is still building, an empty list doesn't prove that there are no delegates, so
  // the notice stands alone instead of "no events or delegates".
  if (frameworkEvents.length + delegates.length === 0) {
    if (notice.length > 0) return notice
    return [messageNode(ready ? 'no events or delegates' : 'index unavailable — no delegates')]
  }

  // A table extension uses the events of its base table: `tableStr(CustTable.Extension)` doesn't compile.
  const target = type === 'AxTableExtension' ? name.replace(/\..*/, '') : name
  const events = [
    ...frameworkEvents.map((event) => frameworkEvent(event, target)),
    ...delegates.map((delegate) => delegateEvent(delegate, target, kind)),
  ]
  const nodes = events.map((event) => ({
    key: event.label,
    label: event.label,
    tooltip: event.tooltip,
    open: (takesFocus?: boolean) => open(file_path, undefined, takesFocus),
    // Takes the element's own name for the menu title: for "CustTable.Extension" the title keeps
    // that name, while the requests in `event` use "CustTable".
    openMenu: (x: number, y: number) => showEventMenu(name, event, x, y, open),
  }))
  return [...notice, ...nodes]
}

function frameworkEvent(event: FrameworkEvent, target: string): ElementEvent {
  const { name, eventType, argsType, sourceMethod, preCommitOnly } = event
  return {
    name,
    label: `${name} (${argsType ?? 'sender only'})${preCommitOnly ? ' — pre-commit' : ''}`,
    tooltip: sourceMethod ? `wraps ${sourceMethod}` : eventType,
    signature: { source: 'framework', targetName: target, eventName: name, family: 'table' },
    handlers: { attribute: 'DataEventHandler', target, event: eventType },
  }
}

function delegateEvent(
  { name, isStatic, signature, params }: ElementDelegate,
  target: string,
  targetKind: 'table' | 'class',
): ElementEvent {
  // Serves as the name too, so menu entries say "(delegate)"; the requests below need the bare
  // name.
  const label = `${name} (delegate)`
  return {
    name: label,
    label,
    tooltip: signature || name,
    signature: {
      source: 'delegate',
      targetName: target,
      delegate: name,
      isStatic,
      delegateParams: params,
      targetKind,
    },
    handlers: { attribute: 'SubscribesTo', target, event: name },
  }
}

function showEventMenu(element: string, event: ElementEvent, x: number, y: number, open: Open) {
  const { name, signature, handlers } = event
  showExplorerMenu(x, y, [
    { label: `Copy event handler method (${name})`, run: copySignature },
    { label: `Find event handlers (${name})`, run: findHandlers },
  ])

  // The `try` spans the host call and the clipboard write, which can also reject, for example when
  // the page lacks focus. Throwing on a refused reply leads to the same notice.
  async function copySignature() {
    try {
      const result = await bridge.events.handlerSignature(signature)
      if (!result.ok) throw new Error(result.reason ?? 'unknown error')
      await navigator.clipboard.writeText(result.signature)
      showEventNotice(x, y, 'event handler signature copied')
    } catch (error) {
      showEventNotice(x, y, `copy failed: ${messageOf(error)}`)
    }
  }

  // The second menu opens only once the reply is in, at the position of the first.
  async function findHandlers() {
    const result = await bridge.events.findHandlers(handlers).catch((error) => refuse(messageOf(error)))
    const title: MenuRow = { label: `Handlers for ${element} › ${name}`, enabled: false }
    const rows = result.ok
      ? handlerRows(result, open)
      : [{ label: `unavailable: ${result.reason ?? 'unknown error'}`, enabled: false }]
    showExplorerMenu(x, y, [title, ...rows], 'aot-event-handlers')
  }
}

/**
 * Both messages can appear at once: a partial index without hits first warns about the index, then
 * says that nothing was found.
 */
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
      // The line may be null, whereas `open` takes a number or undefined.
      run: () => open(filePath, line ?? undefined),
    })),
  ]
}

/** Shows a short message at the pointer and removes it after a delay. */
function showEventNotice(x: number, y: number, text: string) {
  // Keeps the id unique and stops notices from piling up at different positions.
  document.getElementById('aot-event-notice')?.remove()
  const notice = h('div', { id: 'aot-event-notice', className: 'menu raised', role: 'status' }, text)
  notice.style.left = `${x}px`
  notice.style.top = `${y}px`
  document.body.append(notice)
  // The timer holds its own element, so the timer of a replaced notice can't remove the newer one
  // early; removing a detached element does nothing.
  setTimeout(() => notice.remove(), NOTICE_MS)
}
