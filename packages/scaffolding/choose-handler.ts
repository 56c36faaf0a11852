import { sameName } from '@tarn-forge/common/model-rules'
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

/** A method that a table declares or inherits. */
export interface HandledMethod {
  name: string
  /** The table that declares it, if that isn't the target itself. */
  declaredBy?: string
  isStatic?: boolean
  /** Why there can't be a handler before or after it, such as "private". */
  obstacle?: string
}

export interface ChooseHandlerOptions extends Omit<EventHandlerStubOptions, 'targetKind' | 'isStatic'> {
  targetKind?: ExtensionTargetKind
  /** The target's own methods, followed by those that it inherits; empty if they aren't known. */
  methods?: readonly HandledMethod[]
}

/**
 * Returns the handler that fits a name typed by the user: a subscriber for one of the target's own delegates, an event
 * handler for an event that the platform raises, and otherwise what `eventHandlerStub` writes.
 */
export function chooseHandlerStub(
  options: ChooseHandlerOptions,
  delegates: readonly DeclaredDelegate[],
): string {
  const { targetClass: targetName, delegate, targetKind, methodName, methods = [] } = options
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
  const method = family === 'table' ? findMethod(delegate, methods) : undefined
  const owner = method?.declaredBy ?? targetName
  // The compiler finds only a table's own methods, and few tables declare insert, update or delete.
  const isHandled = method && owner === targetName && !method.obstacle
  const event = !family || isHandled ? undefined : findEvent(family, delegate)
  if (family && event) return frameworkEventHandlerStub({ family, event, targetName, methodName })
  if (method?.obstacle)
    throw new Error(`${owner}.${method.name} can't have an event handler: it is ${method.obstacle}`)
  return eventHandlerStub({
    ...options,
    targetClass: owner,
    targetKind: targetKind === 'table' ? 'table' : 'class',
    isStatic: method?.isStatic,
  })
}

/** Returns the method behind an event, or the method itself. */
function findMethod(name: string, methods: readonly HandledMethod[]): HandledMethod | undefined {
  const method = tableMethodOfEvent(name)?.method ?? name
  return methods.find((candidate) => sameName(candidate.name, method))
}

/** Returns the event for the name of an event or, for a table, of a method. */
function findEvent(family: 'table' | 'form', name: string): FrameworkEvent | null | undefined {
  const event = findFrameworkEvent(family, name)
  if (event || family === 'form') return event
  // The event after a method follows the one before it.
  return TABLE_EVENTS.findLast(({ sourceMethod }) => sameName(sourceMethod ?? '', name))
}
