import { type FSWatcher, realpathSync, type WatchListener, type WatchOptions, watch } from 'node:fs'

/**
 * Opens every watch, by the folder's real path: on Windows, the first change below a path with a short name such as
 * "ADMINI~1" would end the process (libuv#5010). The watch doesn't keep the process alive.
 */
export function watchFolder(
  folder: string,
  listener: WatchListener<string>,
  options?: WatchOptions & { encoding?: BufferEncoding },
): FSWatcher {
  return watch(realpathSync.native(folder), { ...options, persistent: false }, listener)
}
