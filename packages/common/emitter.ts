import { reportUnexpected } from './report-unexpected'

export interface Emitter<T extends unknown[]> {
  /** Registers a listener and answers its remover. The same listener may be registered twice. */
  on(listener: (...payload: T) => void): () => void
  emit(...payload: T): void
}

/** The owner keeps the emitter and hands out `on`. A listener that throws is reported; the others still hear. */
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
