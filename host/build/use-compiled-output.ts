import { listNames } from '@tarn-forge/common/truncate'
import { createReentrantLock } from '../disk/reentrant-lock'

export interface CompiledOutputUse {
  /** `compiled` of the toolchain's `PackageFolders`. Other folders are independent. */
  folder: string
  /** What others wait for, such as "the build of DemoFleet". */
  name: string
  /** Ends the wait. `work` has to watch it, too. */
  signal: AbortSignal
  /** Called with "waiting for the build of DemoFleet to end", and with null when `work` begins. */
  onWait(reason: string | null): void
}

/**
 * Runs `work` while nothing else in this process writes or reads the compiled packages, so that nothing is deployed,
 * synchronized, packaged or tested half-written. Returns "cancelled", without calling `work`, if the signal is aborted
 * during the wait. A call from within `work` is part of it and runs at once.
 *
 * Hold it for one step, not for a whole deploy, and never while a server in the cloud works. Don't call it inside
 * `changeFiles`: a build saves the open documents, which would wait forever.
 */
export type UseCompiledOutput = <T>(
  use: CompiledOutputUse,
  work: () => Promise<T>,
) => Promise<T | 'cancelled'>

export function createCompiledOutputLock(): UseCompiledOutput {
  const folders = new Map<string, ReturnType<typeof createFolderLock>>()
  return (use, work) => {
    const key = use.folder.toLowerCase()
    const lock = folders.get(key) ?? createFolderLock()
    folders.set(key, lock)
    return lock(use, work)
  }
}

function createFolderLock(): UseCompiledOutput {
  const { withLock, isHeldByCaller } = createReentrantLock()
  /** The one that holds the lock, followed by those that wait for it. */
  const users = new Set<CompiledOutputUse>()

  return async (use, work) => {
    if (isHeldByCaller()) return work()
    const earlier = Array.from(users, ({ name }) => name)
    users.add(use)
    try {
      return await (earlier.length === 0 ? withLock(work) : waitAndRun(use, earlier, work))
    } finally {
      users.delete(use)
    }
  }

  function waitAndRun<T>({ signal, onWait }: CompiledOutputUse, earlier: string[], work: () => Promise<T>) {
    onWait(`waiting for ${listNames(earlier)} to end`)
    return new Promise<T | 'cancelled'>((resolve, reject) => {
      const cancel = () => resolve('cancelled')
      if (signal.aborted) return cancel()
      signal.addEventListener('abort', cancel, { once: true })
      withLock(async () => {
        if (signal.aborted) return 'cancelled'
        signal.removeEventListener('abort', cancel)
        onWait(null)
        return work()
      }).then(resolve, reject)
    })
  }
}
