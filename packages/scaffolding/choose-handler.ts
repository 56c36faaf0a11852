import { delegateHandlerStub, findFrameworkEvent, frameworkEventHandlerStub } from './framework-events'
import { type EventHandlerStubOptions, eventHandlerStub, tableMethodOfEvent } from './method-stubs'

interface DeclaredDelegate {
  name: string
  params: readonly { type: string; name: string }[]
}

/**
 * Returns the handler that fits a name typed by the user: a subscriber for one of the target's own delegates, a
 * data event handler for a table event, and otherwise what `eventHandlerStub` writes.
 */
export function chooseHandlerStub(
  options: EventHandlerStubOptions,
  delegates: readonly DeclaredDelegate[],
): string {
  const { targetClass: targetName, delegate, targetKind, methodName } = options
  const declared = delegates.find(({ name }) => name.toLowerCase() === delegate.toLowerCase())
  if (declared) {
    const { name, params } = declared
    return delegateHandlerStub({ targetName, delegate: name, targetKind, methodName, params })
  }
  const event =
    targetKind === 'table' && !tableMethodOfEvent(delegate) && findFrameworkEvent('table', delegate)
  return event
    ? frameworkEventHandlerStub({ family: 'table', event, targetName, methodName })
    : eventHandlerStub(options)
}
