/*
 * Turns an unchecked request into the source of a handler method. Fields are checked before they
 * reach the stub generators, and both a failed check and an error thrown by a generator come back
 * as a refusal with its reason.
 */
import { type IpcResult, messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { isNonEmptyString, isRecord } from '@tarn-forge/common/type-guards'
import { delegateHandlerStub, frameworkEventHandlerStub } from '@tarn-forge/scaffolding'

/** Generates the handler method for a `HandlerSignatureRequest`, or refuses an invalid request with the reason. */
export function buildHandlerSignature(request: unknown): IpcResult<{ signature: string }> {
  if (!isRecord(request) || !isNonEmptyString(request.targetName)) return refuse('signature needs targetName')
  const {
    source,
    targetName,
    eventName,
    family = 'table',
    delegate,
    isStatic,
    targetKind,
    delegateParams,
  } = request
  // The generators throw on input that passes the checks here, such as an event name the table
  // family doesn't have.
  try {
    if (source === 'framework') {
      if (!isNonEmptyString(eventName)) return refuse('framework signature needs eventName')
      return {
        ok: true,
        signature: frameworkEventHandlerStub({ family: `${family}`, event: eventName, targetName }),
      }
    }
    // Any `source` other than 'framework' ends up here, even a missing one.
    if (!isNonEmptyString(delegate)) return refuse('delegate signature needs delegate')
    const signature = delegateHandlerStub({
      targetName,
      delegate,
      isStatic: isStatic === true,
      targetKind: targetKind === 'table' ? 'table' : 'class',
      params: Array.isArray(delegateParams) ? delegateParams.filter(isParameter) : undefined,
    })
    return { ok: true, signature }
  } catch (error) {
    return refuse(messageOf(error))
  }
}

/**
 * Entries that fail this check are dropped, and the signature is built from the rest.
 */
function isParameter(value: unknown): value is { type: string; name: string } {
  return isRecord(value) && typeof value.type === 'string' && typeof value.name === 'string'
}
