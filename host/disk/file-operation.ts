import { randomUUID } from 'node:crypto'
import { existsSync, statSync } from 'node:fs'
import { mkdir, rmdir } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { errorCode } from '@tarn-forge/common/error-code'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { removePath } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { Renamed } from '../explorer/channels'
import type { ChangeFiles } from './change-files'
import { createFiles } from './create-files'
import { recoveryFolder } from './recovery-folder'
import { readTextIfExists } from './regular-file'
import { replaceFile } from './replace-file'
import { listUnretired, retireFile } from './retire-file'
import { retrySave } from './retry-if-locked'
import { removeAbandonedFiles } from './temporary-file'
import { type FileUpdate, updateFile } from './update-file'

/** A change of several files that must be made completely or not at all, even if the process is killed. */
export interface FileOperation {
  /** For the user, if the operation is interrupted: "Renaming Foo to Bar". */
  name: string
  /** These come first. None of them may exist. */
  create?: { path: string; content: string }[]
  /** If this fails, the new files are removed and nothing has changed. */
  decisiveStep?: DecisiveStep
  /** These follow the decisive step. One that can't be written, or whose file has changed, is skipped. */
  updates?: FileUpdate[]
  /** Set if the operation renames a file. If it is interrupted, the next start reports the rename again. */
  renamed?: Renamed
}

type DecisiveStep =
  | { kind: 'create-folder'; path: string }
  /** Fails if the file no longer has the old text, from which the new file was made. */
  | { kind: 'remove'; path: string; oldText: string }
  | SingleStep
  | ({ kind: 'update' } & FileUpdate)

/** A step that is taken completely or not at all. The next start never repeats it. */
interface SingleStep {
  /** "replace" creates the file if it is missing. */
  kind: 'recycle' | 'delete' | 'replace'
  path: string
}

interface Options {
  /** Moves a file to the recycle bin, for a step of that kind. */
  recycle?(path: string): Promise<void>
  /** Called after the decisive step, before the updates. The operation doesn't end before a promise that this returns. */
  onDecided?(): unknown
  /** Runs the updates. Only an operation with a recycle step needs it; any other runs inside it as a whole. */
  changeFiles?: ChangeFiles
}

interface SkippedUpdate {
  path: string
  error: unknown
}

interface Journal extends FileOperation {
  /** A folder that existed before. Without it, the disk is not connected. */
  baseFolder: string
  /** For a step of the kind "replace": when the old file was last changed. */
  modified?: number
}

const SINGLE_STEPS: readonly DecisiveStep['kind'][] = ['recycle', 'delete', 'replace']
const JOURNAL_NAME = /^operation-.*\.json$/

/**
 * Carries out the operation and returns the updates that were skipped. The whole operation is first written to the
 * recovery folder. If the process is killed, `finishInterruptedOperations` completes it from there.
 */
export async function runFileOperation(
  operation: FileOperation,
  { recycle, onDecided, changeFiles = async (work) => work() }: Options = {},
): Promise<SkippedUpdate[]> {
  const { create = [], decisiveStep, updates = [] } = operation
  const journalPath = await writeJournal(operation)
  try {
    await createFiles(create, async () => {
      if (decisiveStep?.kind === 'recycle') await recycle?.(decisiveStep.path)
      else if (decisiveStep) await takeStep(decisiveStep)
    })
    const followed = onDecided?.()
    const skipped: SkippedUpdate[] = []
    // Saves wait for this, so the files are written at the same time.
    await changeFiles(() =>
      Promise.all(
        updates.map((update) =>
          retrySave(() => updateFile(update)).catch((error: unknown) =>
            skipped.push({ path: update.path, error }),
          ),
        ),
      ),
    )
    await followed
    return skipped
  } finally {
    retireFile(journalPath)
  }
}

/**
 * Takes a step that needs no completion. If the process is killed meanwhile, the next start tells the user whether the
 * step was taken, and removes the temporary files beside its path.
 */
export async function runSingleStep<T>(name: string, step: SingleStep, work: () => Promise<T>): Promise<T> {
  // On a full disk, a deletion must still be possible.
  const journalPath = await writeJournal({ name, decisiveStep: step }).catch(reportUnexpected)
  try {
    return await work()
  } finally {
    if (journalPath) retireFile(journalPath)
  }
}

/** Returns the journal's path. */
async function writeJournal(operation: FileOperation): Promise<string> {
  const journalPath = join(recoveryFolder(), `operation-${randomUUID()}.json`)
  const [anyPath = '.'] = pathsOf(operation)
  const journal: Journal = {
    ...operation,
    baseFolder: nearestFolder(resolve(anyPath)),
    modified:
      operation.decisiveStep?.kind === 'replace' ? modifiedAt(operation.decisiveStep.path) : undefined,
  }
  try {
    await mkdir(recoveryFolder(), { recursive: true })
    await replaceFile(journalPath, JSON.stringify(journal))
  } catch (error) {
    const reason = `nothing was changed, because ${recoveryFolder()} can't be written: ${messageOf(error)}`
    throw new Error(reason, { cause: error })
  }
  return journalPath
}

/**
 * Completes the operations that a killed process left, or takes them back if that is impossible. Returns a sentence
 * for the user about each. Run it before anything else reads or changes the files. What is stored by path may not have
 * followed the files that are passed to `onRenamed`.
 */
export async function finishInterruptedOperations(
  onRenamed: (renamed: Renamed) => void = () => {},
): Promise<string[]> {
  void removeAbandonedFiles(recoveryFolder())
  const notices: string[] = []
  for (const path of await listUnretired(recoveryFolder(), JOURNAL_NAME)) {
    try {
      const journal: Journal = JSON.parse(readTextIfExists(path) ?? '')
      if (!existsSync(journal.baseFolder)) {
        notices.push(`${journal.name} was interrupted; it is completed once ${journal.baseFolder} is there.`)
        continue
      }
      const outcome = await resume(journal)
      const { renamed } = journal
      if (renamed && existsSync(renamed.to) && !existsSync(renamed.from)) onRenamed(renamed)
      notices.push(
        `${journal.name} was interrupted; ${outcome ?? 'it is completed once the disk has space'}.`,
      )
      if (!outcome) continue
      for (const changed of pathsOf(journal)) void removeAbandonedFiles(dirname(changed))
      retireFile(path)
    } catch (error) {
      reportUnexpected(new Error(`the interrupted operation in ${path} can't be completed`, { cause: error }))
    }
  }
  return notices
}

/** Returns null if the rest has to wait, because the disk is full. */
async function resume({
  create = [],
  decisiveStep,
  updates = [],
  modified,
}: Journal): Promise<string | null> {
  if (!decisiveStep || !isDone(decisiveStep, modified)) {
    // These steps come without new files, so nothing has happened yet.
    if (decisiveStep && SINGLE_STEPS.includes(decisiveStep.kind)) return 'nothing was changed'
    try {
      // Every file that exists is complete.
      const missing = create.filter(({ path }) => !existsSync(path))
      await createFiles(missing, () => decisiveStep && takeStep(decisiveStep))
    } catch (error) {
      await removeCreated(create)
      return `it was undone, because it could not be completed (${messageOf(error)})`
    }
  }
  const changed: string[] = []
  for (const update of updates) {
    if (isDone({ kind: 'update', ...update })) continue
    try {
      await takeStep({ kind: 'update', ...update })
    } catch (error) {
      if (errorCode(error) === 'ENOSPC') return null
      changed.push(basename(update.path))
    }
  }
  return changed.length === 0
    ? 'it is complete now'
    : `it is complete now, except in ${changed.join(', ')}, which can't be written or has changed since`
}

function isDone(step: DecisiveStep, modified?: number): boolean {
  if (step.kind === 'create-folder') return existsSync(step.path)
  if (step.kind === 'replace') return modifiedAt(step.path) !== modified
  return step.kind === 'update' ? readTextIfExists(step.path) === step.newText : !existsSync(step.path)
}

async function takeStep(step: DecisiveStep) {
  if (step.kind === 'create-folder') await mkdir(step.path, { recursive: true })
  else if (step.kind === 'remove') await removeRenamed(step)
  else if (step.kind === 'update') await retrySave(() => updateFile(step))
}

async function removeRenamed({ path, oldText }: { path: string; oldText: string }) {
  try {
    if (readTextIfExists(path) !== oldText) throw new Error(`${basename(path)} has changed`)
    await removePath(path)
  } catch (error) {
    throw new Error(
      `the renamed file was written but the old file could not be removed (${messageOf(error)}) — rolled back`,
      { cause: error },
    )
  }
}

async function removeCreated(files: { path: string; content: string }[]) {
  for (const { path, content } of files) {
    if (readTextIfExists(path) !== content) continue
    await removePath(path)
    await rmdir(dirname(path)).catch(() => {
      // Other files are in it.
    })
  }
}

const pathsOf = ({ create = [], decisiveStep, updates = [] }: FileOperation) =>
  [...create, ...(decisiveStep ? [decisiveStep] : []), ...updates].map(({ path }) => path)

const modifiedAt = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs

function nearestFolder(path: string): string {
  const folder = dirname(path)
  return existsSync(folder) || folder === path ? folder : nearestFolder(folder)
}
