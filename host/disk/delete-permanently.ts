import { existsSync, renameSync } from 'node:fs'
import { basename } from 'node:path'
import { isMissing } from '@tarn-forge/common/is-missing'
import { removePath } from '@tarn-forge/common/remove-path'
import type { ChangeFiles } from './change-files'
import { runSingleStep } from './file-operation'
import { retryRename } from './retry-if-locked'
import { temporaryFileBeside } from './temporary-file'
import { withoutWatches } from './watch-tree'

/**
 * Deletes a file or a folder. It disappears as a whole, even if the process is killed meanwhile. Only that moment is
 * inside `changeFiles`, not the deletion of the folder's files.
 */
export function deletePermanently(
  path: string,
  changeFiles: ChangeFiles = async (work) => work(),
): Promise<void> {
  return runSingleStep(`Deleting ${basename(path)}`, { kind: 'delete', path }, () =>
    // Until the end, because a folder that can't be deleted comes back.
    withoutWatches(path, () => remove(path, changeFiles)),
  )
}

async function remove(path: string, changeFiles: ChangeFiles) {
  const aside = temporaryFileBeside(path)
  try {
    await retryRename(path, () => changeFiles(() => renameSync(path, aside.path)))
    await removePath(aside.path)
  } catch (error) {
    if (isMissing(error)) return
    // What can't be deleted must not stay behind under a hidden name.
    if (existsSync(aside.path)) await retryRename(aside.path, () => renameSync(aside.path, path))
    throw aside.explain(error)
  } finally {
    aside.dispose()
  }
}
