import { join } from 'node:path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { fieldsOf, optionalString, requireString } from '../bridge/arguments'
import { findInterruptedWrites, setRecoveryFolder } from '../disk/write-in-place'
import type { HostContext } from '../host-context'
import type { ShellWindow } from '../shell/desktop-shell'
import { whenPageIsGone } from '../shell/when-page-is-gone'
import { createUnsavedTexts, type UnsavedTexts } from './unsaved-texts'

/**
 * Keeps in the data folder what would be lost if this process or a page were killed: the backups of in-place saves,
 * and the unsaved text of the pages. The next start logs the former, and the next page restores the latter.
 */
export function startSaveRecovery({
  shell,
  router,
  status,
  selfTest,
}: Pick<HostContext, 'shell' | 'router' | 'status' | 'selfTest'>): UnsavedTexts<ShellWindow> {
  const folder = join(shell.dataFolder, 'Recovery')
  setRecoveryFolder(folder)
  logInterruptedSaves().catch(reportUnexpected)

  const unsavedTexts = createUnsavedTexts<ShellWindow>(folder)
  router.on('files:keep-unsaved', (from, document) => {
    const { uri, text, diskHash } = fieldsOf(document)
    unsavedTexts.keep(from, {
      uri: requireString(uri, 'unsaved text needs a URI'),
      text: requireString(text, 'unsaved text needs its text'),
      diskHash: optionalString(diskHash),
    })
  })
  router.on('files:drop-unsaved', (from, uri) =>
    unsavedTexts.drop(from, requireString(uri, 'a saved document needs its URI')),
  )
  router.handle('files:recover', async (from) => {
    let isGone = false
    whenPageIsGone(from, () => {
      isGone = true
      unsavedTexts.release(from)
    })
    // The self-test expects an empty workbench. What is left waits for the next ordinary start.
    const texts = selfTest ? [] : await unsavedTexts.adopt(from)
    if (isGone) unsavedTexts.release(from)
    return { texts, notices: [] }
  })
  shell.onWillQuit(unsavedTexts.settled)
  return unsavedTexts

  async function logInterruptedSaves() {
    for (const { target, backupFolder } of await findInterruptedWrites(folder)) {
      status.logChannelEntry('aot', {
        level: 'warn',
        msg: `a save of ${target} was interrupted and the file may be damaged; its old and new text are in ${backupFolder}`,
      })
    }
  }
}
