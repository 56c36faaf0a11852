interface RemoveOptions {
  /** How long to retry while another program has a file open. */
  timeoutMs?: number
}

/** Deletes a file, a link or a folder with all its contents. A missing path is no error. */
export function removePath(path: string, options?: RemoveOptions): Promise<void>

/** Like `removePath`, but blocks the thread, also between its few attempts. */
export function removePathSync(path: string, options?: RemoveOptions): void

/**
 * Deletes what finished work has left. It never throws, so that a `finally` with it can't replace the result of the
 * work.
 */
export function removeLeftoverSync(path: string, report: (error: unknown) => void): void

/** Whether another program seems to have the file, or one in the folder, open. */
export function isLocked(error: unknown, platform?: NodeJS.Platform): boolean
