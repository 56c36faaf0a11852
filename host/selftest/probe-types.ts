// Probes run in the page, and the host judges what they return. The two are compiled with different globals,
// so they share only types: each file in records/ declares an interface with one method per probe.

/** The page's implementation of a declared probe. */
export type Probe<Declared extends (...args: never[]) => unknown> = (
  ...args: Parameters<Declared>
) => Promise<Observed<ReturnType<Declared>>>

/** A probe's record. Any field may be missing, because a probe stops at the first thing that it cannot find. */
export type Observed<Fields> = Partial<Fields> & { error?: string }
