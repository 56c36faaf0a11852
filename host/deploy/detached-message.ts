/**
 * Describes a server operation that is no longer followed from here. `work` names it. Without an identifier from the
 * server, nobody knows whether it has begun.
 */
export function detachedMessage(work: string, correlationIds: readonly string[]): string {
  if (correlationIds.length === 0)
    return `local monitoring of ${work} stopped before the environment had confirmed an operation, so it may not have been submitted — check the environment's Operation history before you repeat it.`
  return `local monitoring of ${work} stopped; the server operation CONTINUES on the environment and cannot be cancelled from here. Server correlation ID(s): ${correlationIds.join(', ')} — track the final result in the environment's Operation history.`
}
