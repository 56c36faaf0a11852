import { createKeyedTaskQueue } from '@tarn-forge/common/task-queue'
import type { ChangeFiles } from './change-files'
import { retrySave } from './retry-if-locked'

const enqueue = createKeyedTaskQueue<string>()

/**
 * Runs `work` inside `changeFiles`, and again from its start while another program has a file open. Other saves can run
 * between the attempts, but not later work on the same path, which must see the result. Don't call it inside
 * `changeFiles`: earlier work on the path may be waiting for that.
 */
export function changeInTurn<T>(
  path: string,
  changeFiles: ChangeFiles,
  work: () => Promise<T>,
  platform = process.platform,
): Promise<T> {
  return enqueue(path, () => retrySave(() => changeFiles(work), platform))
}
