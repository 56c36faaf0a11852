import type { ExtensionTargetKind } from './extension-kinds'
import {
  type DelegateHandlerStubOptions,
  delegateHandlerStub,
  findFrameworkEvent,
  frameworkEventHandlerStub,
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
}

/**
 * Returns the handler that fits a name typed by the user: a subscriber for one of the target's own delegates, an event
 * handler for an event that the platform raises, and otherwise what `eventHandlerStub` writes.
 */
export function chooseHandlerStub(
  options: ChooseHandlerOptions,
  delegates: readonly DeclaredDelegate[],
): string {
  const { targetClass: targetName, delegate, targetKind, methodName } = options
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
  const isTableMethod = targetKind === 'table' && tableMethodOfEvent(delegate)
  const event = family && !isTableMethod && findFrameworkEvent(family, delegate)
  if (event) return frameworkEventHandlerStub({ family, event, targetName, methodName })
  return eventHandlerStub({ ...options, targetKind: targetKind === 'table' ? 'table' : 'class' })
}
