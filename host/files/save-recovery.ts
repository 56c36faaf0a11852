import { join } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import { requireString } from '../bridge/arguments'
import { finishInterruptedOperations } from '../disk/file-operation'
import { setRecoveryFolder } from '../disk/recovery-folder'
import { findInterruptedWrites } from '../disk/write-in-place'
import type { Renamed } from '../explorer/channels'
import type { HostContext } from '../host-context'
import type { DesktopShell, ShellWindow } from '../shell/desktop-shell'
import { whenPageIsGone } from '../shell/when-page-is-gone'
import type { TextReplacement } from './channels'
import { createUnsavedTexts, type UnsavedTexts } from './unsaved-texts'

/** What the start has repaired. */
export interface Repairs {
  /** A sentence for the user about each operation. */
  notices: string[]
  /** The renames that were interrupted. What is stored by path still has to follow them. */
  renamed: Renamed[]
}

/** Completes what a killed process left half done. Call it before the services start, because they read the same files. */
export async function repairFiles({
  shell,
  status,
}: Pick<HostContext, 'shell' | 'status'>): Promise<Repairs> {
  useRecoveryFolder(shell)
  const renamed: Renamed[] = []
  try {
    const notices = await finishInterruptedOperations((file) => renamed.push(file))
    for (const notice of notices) status.logLine('aot', notice)
    return { notices, renamed }
  } catch (error) {
    reportUnexpected(error)
    return { notices: [], renamed }
  }
}

/**
 * Keeps the unsaved text of the pages in the recovery folder, and gives the next page what an earlier one could not
 * save. The in-place saves that never finished are logged.
 */
export function startSaveRecovery(
  { shell, router, status, selfTest }: Pick<HostContext, 'shell' | 'router' | 'status' | 'selfTest'>,
  { notices, renamed }: Repairs,
  reportRename: (renamed: Renamed) => void,
): UnsavedTexts<ShellWindow> {
  const folder = useRecoveryFolder(shell)
  logInterruptedSaves().catch(reportUnexpected)

  const unsavedTexts = createUnsavedTexts<ShellWindow>(folder, (error) => {
    reportUnexpected(error)
    router.broadcast('files:unsaved-not-kept', messageOf(error))
  })
  router.on('files:keep-unsaved', (from, document) => {
    const { uri: documentUri, text, edits, diskHash: hash } = fieldsOf(document)
    const uri = requireString(documentUri, 'unsaved text needs a URI')
    const diskHash = optionalString(hash)
    if (Array.isArray(edits)) unsavedTexts.edit(from, { uri, edits: edits.map(toReplacement), diskHash })
    else unsavedTexts.keep(from, { uri, text: requireString(text, 'unsaved text needs its text'), diskHash })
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
    const texts = selfTest ? [] : await adoptTexts(from)
    if (isGone) unsavedTexts.release(from)
    return { texts, notices: notices.splice(0) }
  })
  shell.onWillQuit(unsavedTexts.settled)
  return unsavedTexts

  async function adoptTexts(page: ShellWindow) {
    const texts = await unsavedTexts.adopt(page)
    if (renamed.length === 0) return texts
    // By now, the page can follow a rename, too.
    renamed.splice(0).forEach(reportRename)
    await unsavedTexts.settled()
    unsavedTexts.release(page)
    return unsavedTexts.adopt(page)
  }

  async function logInterruptedSaves() {
    for (const { target, backupFolder } of await findInterruptedWrites(folder)) {
      status.logChannelEntry('aot', {
        level: 'warn',
        msg: `a save of ${target} was interrupted and the file may be damaged; its old and new text are in ${backupFolder}`,
      })
    }
  }
}

function toReplacement(edit: unknown): TextReplacement {
  const { offset, length, text } = fieldsOf(edit)
  if (typeof offset !== 'number' || typeof length !== 'number') throw new Error('an edit needs its range')
  return { offset, length, text: requireString(text, 'an edit needs its text') }
}

function useRecoveryFolder({ dataFolder }: Pick<DesktopShell, 'dataFolder'>): string {
  const folder = join(dataFolder, 'Recovery')
  setRecoveryFolder(folder)
  return folder
}
