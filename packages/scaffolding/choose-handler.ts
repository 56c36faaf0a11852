import { includesName, sameName } from '@tarn-forge/common/model-rules'
import type { ExtensionTargetKind } from './extension-kinds'
import {
  type DelegateHandlerStubOptions,
  delegateHandlerStub,
  type FrameworkEvent,
  findFrameworkEvent,
  frameworkEventHandlerStub,
  TABLE_EVENTS,
} from './framework-events'
import { type EventHandlerStubOptions, eventHandlerStub, tableMethodOfEvent } from './method-stubs'

export interface DeclaredDelegate {
  name: string
  isStatic?: boolean
  params: readonly { type: string; name: string }[]
  /** The element that declares it, if that isn't the target itself. */
  declaredBy?: string
}

export interface ChooseHandlerOptions extends Omit<EventHandlerStubOptions, 'targetKind'> {
  targetKind?: ExtensionTargetKind
  /** The names of the target's own methods; empty if they aren't known. */
  ownMethods?: readonly string[]
}

/**
 * Returns the handler that fits a name typed by the user: a subscriber for one of the target's own delegates, an event
 * handler for an event that the platform raises, and otherwise what `eventHandlerStub` writes.
 */
export function chooseHandlerStub(
  options: ChooseHandlerOptions,
  delegates: readonly DeclaredDelegate[],
): string {
  const { targetClass: targetName, delegate, targetKind, methodName, ownMethods = [] } = options
  const declared = delegates.find(({ name }) => name.toLowerCase() === delegate.toLowerCase())
  if (declared) {
    const { name, declaredBy, isStatic, params } = declared
    const target: DelegateHandlerStubOptions = {
      targetName: declaredBy ?? targetName,
      delegate: name,
      targetKind,
    }
    return delegateHandlerStub({ ...target, isStatic, methodName, params })
  }
  const family = targetKind === 'table' || targetKind === 'form' ? targetKind : undefined
  const event =
    family === 'table' ? findTableEvent(delegate, ownMethods) : family && findFrameworkEvent(family, delegate)
  if (family && event) return frameworkEventHandlerStub({ family, event, targetName, methodName })
  return eventHandlerStub({ ...options, targetKind: targetKind === 'table' ? 'table' : 'class' })
}

/**
 * Returns the event for the name of an event or a method, or undefined if the handler can refer to the method itself:
 * the compiler finds only methods that the table declares, and few tables declare insert, update or delete.
 */
function findTableEvent(name: string, ownMethods: readonly string[]): FrameworkEvent | undefined {
  const method = tableMethodOfEvent(name)?.method ?? name
  if (includesName(ownMethods, method)) return undefined
  // The event after a method follows the one before it.
  const afterMethod = TABLE_EVENTS.findLast(({ sourceMethod }) => sameName(sourceMethod ?? '', name))
  return findFrameworkEvent('table', name) ?? afterMethod
}
