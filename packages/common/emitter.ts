import { reportUnexpected } from './report-unexpected'

export interface Emitter<T extends unknown[]> {
  /** Registers a listener and returns its unsubscribe function. The same listener may be registered twice. */
  on(listener: (...payload: T) => void): () => void
  emit(...payload: T): void
}

/** The owner keeps the emitter and exposes `on`. A listener that throws is reported; the others still run. */
export function createEmitter<T extends unknown[]>(
  report: (error: unknown) => void = reportUnexpected,
): Emitter<T> {
  let registrations: { listener: (...payload: T) => void }[] = []
  return {
    on(listener) {
      const registration = { listener }
      registrations = [...registrations, registration]
      return () => {
        registrations = registrations.filter((other) => other !== registration)
      }
    },
    emit(...payload) {
      for (const { listener } of registrations) {
        try {
          listener(...payload)
        } catch (error) {
          report(error)
        }
      }
    },
  }
}
