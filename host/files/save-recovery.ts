import { join } from 'node:path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { findInterruptedWrites, setRecoveryFolder } from '../disk/write-in-place'
import type { HostContext } from '../host-context'

/** Keeps the backups of in-place saves in the data folder, and logs those that a killed process left there. */
export function startSaveRecovery({ shell, status }: Pick<HostContext, 'shell' | 'status'>): void {
  const folder = join(shell.dataFolder, 'Recovery')
  setRecoveryFolder(folder)
  logInterruptedSaves().catch(reportUnexpected)

  async function logInterruptedSaves() {
    for (const { target, backupFolder } of await findInterruptedWrites(folder)) {
      status.logChannelEntry('aot', {
        level: 'warn',
        msg: `a save of ${target} was interrupted and the file may be damaged; its old and new text are in ${backupFolder}`,
      })
    }
  }
}
