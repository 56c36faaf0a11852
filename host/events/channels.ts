import type { IpcResult, Result } from '@tarn-forge/common/ipc-result'
import type { ElementDelegate, EventHandlerHit, EventHandlerQuery } from '@tarn-forge/metadata-index/rows'
import type { FrameworkEvent } from '@tarn-forge/scaffolding'

/** The events of one element that other code can subscribe to. */
export interface EventsList {
  /** False while the index isn't ready, in which case `delegates` is empty. */
  ready: boolean
  /** True while the index is incomplete, and delegates may be missing. */
  partial: boolean
  kind: 'table' | 'class'
  /** Raised by the platform; a class has none. */
  frameworkEvents: readonly FrameworkEvent[]
  /** Declared by the element itself. */
  delegates: ElementDelegate[]
}

export type HandlerSignatureRequest =
  | { source: 'framework'; targetName: string; eventName: string; family?: string }
  | {
      source: 'delegate'
      targetName: string
      delegate: string
      isStatic?: boolean
      targetKind?: 'table' | 'class'
      delegateParams?: ElementDelegate['params']
    }

/** `partial` is true while the full-text index is incomplete. */
export interface FoundHandlers {
  hits: EventHandlerHit[]
  partial: boolean
}

export interface EventsRequests {
  'events:list': (element: { name: string; type: string }) => IpcResult<EventsList>
  /** Returns the source of a method that handles the event. */
  'events:handlerSignature': (request: HandlerSignatureRequest) => IpcResult<{ signature: string }>
  'events:findHandlers': (query: Omit<EventHandlerQuery, 'limit'>) => Result<FoundHandlers, FoundHandlers>
}
