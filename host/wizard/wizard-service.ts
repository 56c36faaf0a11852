/*
 * Serves the wizard's preview, commit and lookups. Preview and commit both build a new plan, so a
 * commit doesn't depend on an earlier preview. A commit turns its plan into a single file
 * operation, then starts the reindexing without waiting for it. Errors of both become refusal
 * results at the outer edge, while their inner functions simply throw.
 */
import { refuse } from '@tarn-forge/common/ipc-result'
import { createTaskQueue } from '@tarn-forge/common/task-queue'
import type { ChangeFiles } from '../disk/change-files'
import { type FileOperation, runFileOperation } from '../disk/file-operation'
import { missingReferenceOf } from '../scaffold/check-change'
import type { BasicsProblems, FoundName, WizardCommitResult, WizardPreviewResult } from './channels'
import { checkBasics } from './check-basics'
import { lookUpNames } from './look-up-names'
import { errorText, RefusalError } from './refusal'
import { type PlanDeps, planWizard } from './wizard-plan'

export interface WizardDeps extends PlanDeps {
  changeFiles: ChangeFiles
  /**
   * Its failure is only logged, since the files are already written by then.
   */
  reindex(relPaths: string[]): Promise<unknown>
}

/** Preview and commit take a request of any shape, plan it from scratch, and never reject. */
export interface WizardCore {
  preview(request: unknown): Promise<WizardPreviewResult>
  commit(request: unknown): Promise<WizardCommitResult>
  checkBasics(basics: unknown): Promise<BasicsProblems>
  /** Rejects while the index isn't ready. */
  lookUp(references: unknown): Promise<(FoundName | null)[]>
}

export function createWizardCore(deps: WizardDeps): WizardCore {
  const { log, reindex, changeFiles } = deps
  // Commits run one at a time; otherwise the second of two merges into the same menu would fail.
  const enqueueCommit = createTaskQueue()

  // The menu merge isn't part of the result, but it has been planned, so a merge that fails also
  // refuses the preview.
  async function preview(request: unknown): Promise<WizardPreviewResult> {
    const { files, existing } = await planWizard(request, deps)
    return { ok: true, files: files.map(({ fullPath: _, ...file }) => file), existing }
  }

  async function commit(request: unknown): Promise<WizardCommitResult> {
    const { files, existing, menuAttach } = await planWizard(request, deps)
    // One existing target stops the whole commit, including the menu merge.
    if (existing.length > 0) {
      throw new RefusalError(
        `refused: ${existing.length} target file(s) already exist (${existing.join(', ')}) — ` +
          'overwrites are never silent. No file was written.',
      )
    }
    // Three files starting with "A.xml" give "Creating A.xml and 2 more"; a single one gives
    // "Creating A.xml".
    const [first, ...others] = files.map(({ fileName }) => fileName)
    const operation: FileOperation = {
      name: `Creating ${first}${others.length > 0 ? ` and ${others.length} more` : ''}`,
      create: files.map(({ fullPath, xml }) => ({ path: fullPath, content: xml })),
      ...(menuAttach && {
        decisiveStep: {
          kind: 'update',
          path: menuAttach.fullPath,
          oldText: menuAttach.oldXml,
          newText: menuAttach.xml,
        },
      }),
    }
    await changeFiles(() => runFileOperation(operation))
    if (menuAttach) log(`wizard merged menu item into existing menu ${menuAttach.relPath}`)

    // The merged menu isn't among `files`, so it is added here to be indexed and reported too.
    const written = menuAttach ? [...files, menuAttach] : files
    const relPaths = written.map(({ relPath }) => relPath)
    // Not awaited, so the result and the next queued commit don't wait for the index.
    reindex(relPaths).then(
      () => log(`indexed ${relPaths.length} wizard file(s)`),
      (error) => log(`wizard reindex failed: ${errorText(error)}`),
    )
    log(`wizard wrote ${relPaths.join(', ')}`)
    return { ok: true, files: written.map(({ relPath, fullPath }) => ({ relPath, fullPath })) }
  }

  return {
    checkBasics: (basics) => checkBasics(basics, deps),
    lookUp: (references) => lookUpNames(references, deps),
    preview: (request) => preview(request).catch(toRefusal),
    // Planning runs inside the queue too, so each commit sees the files that the one before it
    // left. The error is converted outside the queue.
    commit: (request) => enqueueCommit(() => commit(request)).catch(toRefusal),
  }
}

function toRefusal(error: unknown) {
  // A refusal can wrap the error that led to it, so the missing reference is looked for in its
  // cause.
  const missingReference = missingReferenceOf(error instanceof RefusalError ? error.cause : error)
  return { ...refuse(errorText(error)), ...(missingReference && { missingReference }) }
}
