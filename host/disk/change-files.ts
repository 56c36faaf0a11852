import { createReentrantLock } from './reentrant-lock'

/**
 * Runs `work` while nothing else in this process changes the user's files: saves, renames, deletions and git run one
 * after another. Read the files again inside `work` and compare them with what you expect, because an earlier change
 * may have replaced, renamed or removed them. Wait for servers, questions and approvals outside: saves wait for `work`.
 */
export type ChangeFiles = <T>(work: () => T | Promise<T>) => Promise<T>

/** A call from within `work` is part of the same change, so it runs at once. */
export const createFileChangeLock = (): ChangeFiles => createReentrantLock().withLock
