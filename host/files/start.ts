/*
 * Answers the pages' requests to save, read, choose and confirm documents. `startFilesService`
 * sets up the store of unsaved texts first, because the leave guard works on it, and then
 * registers its handlers. A save writes the file inside `changeFiles`; only when that has
 * succeeded is it reported to `onSaved` and re-indexed. During the self-test no dialog opens, and
 * fixed answers take their place.
 */
import { stat } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { CodedError } from '@tarn-forge/common/coded-error'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { textHash } from '@tarn-forge/common/text-hash'
import { fieldsOf, isStringArray, optionalString } from '@tarn-forge/common/type-guards'
import { isWholeElement } from '@tarn-forge/xml-metadata/is-whole-element'
import { requireString } from '../bridge/arguments'
import { relativeToMetadataRoot } from '../disk/inside'
import { retrySave } from '../disk/retry-if-locked'
import { readTextFile } from '../disk/text-file'
import type { ReportFileChanges } from '../explorer/report-file-changes'
import { waitForGit } from '../git/wait-for-git'
import type { HostContext } from '../host-context'
import type { ShellWindow } from '../shell/desktop-shell'
import { type AutoSave, createAutoSave } from './auto-save'
import type { ConfirmQuestion } from './channels'
import { findDocumentPath } from './document-path'
import { guardUnsavedText } from './leave-guard'
import { findOverwritingOwner } from './overwriting-owner'
import { type Repairs, startSaveRecovery } from './save-recovery'
import { pathOfFileUri, saveText } from './save-text'
import type { UnsavedTexts } from './unsaved-texts'

interface Dependencies {
  /**
   * With a null root and no active document, Open File proposes no folder.
   */
  getCurrentWorkspace(): { root: string | null }
  /** "" while there is no metadata root. */
  getAotRoot(): string
  /** Paths relative to the metadata root; fails while there is no index. */
  reindexFiles(relPaths: string[]): Promise<{ indexed: number }>
  /** Called after every save, with the absolute path. */
  onSaved(path: string): void
  /** The first page shows the notices. */
  repairs?: Repairs
  /**
   * Used here for renames that were interrupted in an earlier run. They are passed on when a page
   * asks for its recovered texts.
   */
  reportFileChanges: ReportFileChanges
}

/**
 * How long a save waits for re-indexing; the document stays marked as unsaved until then. A typical element takes
 * 5 ms. Saves of large texts don't wait at all.
 */
const REINDEX_WAIT_MS = 100
/**
 * Compared with the text's `length`, so it counts UTF-16 units, not bytes. A text of exactly this
 * length still waits.
 */
const LARGE_TEXT_LENGTH = 250_000

/** An incomplete file that hasn't changed for this time stays incomplete. */
const WRITE_TIMEOUT_MS = 10_000

const OPEN_FILTERS = [
  { name: 'X++ source', extensions: ['xpp', 'xpo'] },
  { name: 'XML metadata', extensions: ['xml'] },
  { name: 'All files', extensions: ['*'] },
]

/** Handles reading and saving documents, the file dialogs and Auto Save. */
export function startFilesService(
  host: HostContext,
  {
    getCurrentWorkspace,
    getAotRoot,
    reindexFiles,
    onSaved,
    repairs = { notices: [], renamed: [] },
    reportFileChanges,
  }: Dependencies,
): { autoSave: AutoSave; unsavedTexts: UnsavedTexts<ShellWindow> } {
  const { shell, router, status, changeFiles, selfTest } = host
  const autoSave = createAutoSave(host)
  const unsavedTexts = startSaveRecovery(host, repairs, (renamed) => reportFileChanges({ renamed }))
  // Without the guard, no question about unsaved text can hold up a window during the self-test.
  if (!selfTest) guardUnsavedText(shell, unsavedTexts)

  router.handle('file:save', async (_from, uri, text, expectedHash, isDeleted) => {
    if (typeof uri !== 'string' || typeof text !== 'string')
      throw new Error('file:save needs a URI and a text')
    const fsPath = pathOfFileUri(uri)
    // The retry encloses the whole step, so each attempt waits for Git and compares with the disk
    // again instead of relying on an earlier comparison.
    await retrySave(() =>
      changeFiles(async () => {
        // This has to come before `saveText`, which then compares the expected hash with the text
        // that Git has left.
        await waitForGit(fsPath)
        saveText(fsPath, text, optionalString(expectedHash), isDeleted === true)
      }),
    )
    status.logLine('aot', `saved ${fsPath}`)
    onSaved(fsPath)
    const waitMs = text.length > LARGE_TEXT_LENGTH ? 0 : REINDEX_WAIT_MS
    // The race ends only the waiting: a slow re-index goes on, and its failure is still logged. A
    // text of 300,000 characters waits 0 ms, a short one up to 100 ms. When the time is up, the
    // page is told 0.
    return { fsPath, reindexed: await Promise.race([reindex(fsPath), delay(waitMs, 0)]) }
  })

  /** Returns the number of files indexed. The file is already saved, so a failure here is only logged. */
  async function reindex(fsPath: string): Promise<number> {
    const relPath = await relativeToMetadataRoot(getAotRoot(), fsPath)
    // There is no path to index, for example because the file lies beside the metadata root.
    if (!relPath) return 0
    try {
      return (await reindexFiles([relPath])).indexed
    } catch (error) {
      status.logLine('aot', `re-index of ${relPath} failed: ${messageOf(error)}`)
      return 0
    }
  }

  router.handle('files:open-dialog', async (from, activePath) => {
    if (selfTest) return openForSelfTest()
    const active = optionalString(activePath)
    // The active document wins over the workspace: for `/AOT/Foo.xml` the dialog starts in `/AOT`.
    const defaultPath = active ? dirname(active) : (getCurrentWorkspace().root ?? undefined)
    const fsPath = await shell.chooseFile({ title: 'Open File', defaultPath, filters: OPEN_FILTERS }, from)
    // Null means that nothing was chosen. A chosen file that can't be read rejects the request
    // instead, so the page learns the reason.
    return fsPath ? { fsPath, content: await readTextFile(fsPath) } : null
  })

  // Unlike in the ordinary dialog, a file that can't be read counts as no choice here.
  async function openForSelfTest() {
    const fsPath = selftestFilePath(getAotRoot())
    const content = await readTextFile(fsPath).catch(() => null)
    return content === null ? null : { fsPath, content }
  }

  router.handle('files:save-as-dialog', async (from, defaultFileName) => {
    if (selfTest) return selftestFilePath(getAotRoot())
    const name = optionalString(defaultFileName) ?? ''
    // While there is no metadata root, a bare name such as `Foo.xml` stays relative.
    const defaultPath = isAbsolute(name) ? name : join(getAotRoot(), name)
    return shell.chooseSavePath({ title: 'Save As', defaultPath, filters: OPEN_FILTERS }, from)
  })

  // A missing or malformed list of open paths counts as empty, but the path itself is required.
  router.handle('files:document-path', (_from, fsPath, openPaths) =>
    findDocumentPath(
      getAotRoot(),
      requireString(fsPath, 'files:document-path needs a path'),
      isStringArray(openPaths) ? openPaths : [],
    ),
  )

  router.handle('files:overwriting-owner', async (_from, fsPath) =>
    selfTest ? null : findOverwritingOwner(requireString(fsPath, 'files:overwriting-owner needs a path')),
  )

  router.handle('files:read', async (_from, fsPath, knownHash, wasWhole) => {
    const path = requireString(fsPath, 'files:read needs a path')
    const text = await readTextFile(path)
    // This comes before the check for completeness, so a page that already holds the same
    // incomplete text gets null and not an error.
    if (typeof knownHash === 'string' && textHash(text) === knownHash) return null
    // The file's time is looked up only for a text that was whole and no longer is. The code
    // `INCOMPLETE` lets the caller tell this passing state from other failures.
    if (wasWhole === true && !isWholeElement(text) && (await hasJustChanged(path)))
      throw new CodedError(`another program is still writing ${basename(path)}`, 'INCOMPLETE')
    return text
  })

  router.handle('files:confirm', async (from, question) => {
    if (!isConfirmQuestion(question)) throw new Error('files:confirm needs a message, a detail and buttons')
    if (selfTest) return 0
    const { message, detail, buttons } = question
    // The page has to put its cancelling button last: with Save, Don't Save and Cancel, the
    // default is 0 and Escape gives 2. A single button is both.
    const cancelButton = buttons.length - 1
    return shell.showMessage(
      { type: 'warning', title: 'Tarnforge', message, detail, buttons, defaultButton: 0, cancelButton },
      from,
    )
  })

  router.handle('files:auto-save', autoSave.isEnabled)
  return { autoSave, unsavedTexts }
}

/** The path that the file dialogs return during the self-test. */
export function selftestFilePath(root: string): string {
  // Open File and Save As share this path, so a text saved there can be opened again in the same
  // run.
  return join(root, '_filelifecycle-selftest.xpp')
}

/**
 * Rejects if the file has disappeared since it was read. A file dated 3 seconds ahead counts as
 * just changed, one dated an hour ahead doesn't.
 */
async function hasJustChanged(path: string): Promise<boolean> {
  // The clock of a network drive can be ahead.
  return Math.abs(Date.now() - (await stat(path)).mtimeMs) < WRITE_TIMEOUT_MS
}

function isConfirmQuestion(value: unknown): value is ConfirmQuestion {
  const { message, detail, buttons } = fieldsOf(value)
  // An empty list is refused because the index of the last button would be -1.
  return isStringArray([message, detail]) && isStringArray(buttons) && buttons.length > 0
}
