/*
 * Renames an element's XML file or moves it to the recycle bin, and carries the change into the
 * projects that refer to it. A request waits in one queue, is resolved by the gates into an
 * element and its paths, and then has its project rewrites prepared. That slower part comes early;
 * the plan itself is made just before the file operation, from the projects as they are then.
 * Follow-up work on the element's own file sits in `onDecided`, while the broadcast waits until
 * the projects have been handled too.
 */
import { existsSync } from 'node:fs'
import { basename, posix } from 'node:path'
import { errorCode } from '@tarn-forge/common/error-code'
import { messageOf, refuse, refuseOnError } from '@tarn-forge/common/ipc-result'
import { checkIdentifier, sameName } from '@tarn-forge/common/model-rules'
import { createTaskQueue } from '@tarn-forge/common/task-queue'
import { textHash } from '@tarn-forge/common/text-hash'
import { validateName } from '@tarn-forge/common/validate-name'
import type { IndexElementRow, MemberUse, MemberUses } from '@tarn-forge/metadata-index/rows'
import type { Router } from '../../bridge/router'
import { nameUses } from '../../designer/name-uses'
import type { ChangeFiles } from '../../disk/change-files'
import { type FileOperation, runFileOperation } from '../../disk/file-operation'
import { readTextFileVerbatim, stripByteOrderMark } from '../../disk/text-file'
import type { ReportFileChanges } from '../../explorer/report-file-changes'
import { hasConflictMarkers, unmergedMessage } from '../../git/conflict-markers'
import { checkNewName, type FindNamesake } from '../../scaffold/taken-names'
import type { ElementDeleteRequest, ElementOpResult, ElementRenameRequest } from '../channels'
import {
  type GateDependencies,
  type GatedElement,
  resolveAndGate,
  resolveInsideAotRoot,
} from './element-gates'
import {
  logSkippedProject,
  type ProjectRewritePlan,
  prepareProjectRewrites,
  type RewriteDependencies,
} from './rewrite-project-refs'

/**
 * Extends both dependency types, so that the same object can be handed on to `resolveAndGate` and
 * `prepareProjectRewrites`.
 */
export interface ElementOpsDependencies extends GateDependencies, RewriteDependencies {
  changeFiles: ChangeFiles
  findNamesake: FindNamesake
  /** The elements that name this one. */
  findUses(element: { type: string; name: string }): Promise<MemberUses>
  /**
   * A rejection has to mean that the file is still in place, because `recycle` reports it as
   * untouched.
   */
  trash(path: string): Promise<void>
  /** Paths relative to the metadata root. */
  reindexFiles(relPaths: string[]): Promise<unknown>
  /** Rescans these packages for added, changed and removed files. */
  reindexPackages(packages: string[]): Promise<unknown>
  reportFileChanges: ReportFileChanges
  /** Resolves when the unsaved texts of a renamed file are stored under its new name. */
  unsavedTextsSettled(): Promise<unknown>
  broadcast: Router['broadcast']
}

/**
 * The part of a successful result that `changeWithProjects` fills in; both operations spread it
 * into their own result.
 */
type ChangedProjects = Pick<
  Extract<ElementOpResult, { ok: true }>,
  'refsUpdated' | 'unchangedIn' | 'unmerged' | 'notWritten'
>

/** Neither operation rejects: every failure is a result. */
export interface ElementOps {
  renameElement(request: ElementRenameRequest): Promise<ElementOpResult>
  deleteElement(request: ElementDeleteRequest): Promise<ElementOpResult>
}

/** The types that the XML library can read into a record and write back. */
const RENAME_SUPPORTED_TYPES = (
  'AxClass AxClassExtension AxEnum AxEnumExtension AxEdt AxEdtExtension AxTable AxTableExtension AxForm ' +
  'AxFormExtension AxMenu AxMenuItemDisplay AxMenuItemAction AxMenuItemOutput AxQuery AxView AxReport ' +
  'AxSecurityRole AxSecurityPrivilege AxSecurityDuty AxService'
).split(' ')

/** Renames and deletes element files, and updates the projects that refer to them. */
export function createElementOps(deps: ElementOpsDependencies): ElementOps {
  /** Operations run one at a time, so that no other one invalidates the checks before the file is changed. */
  const enqueue = createTaskQueue()
  // `refuseOnError` is outside the queue, so whatever an operation throws reaches the caller as a
  // refusal. Helpers further down can therefore simply throw.
  const run = (operation: () => Promise<ElementOpResult>) => refuseOnError(() => enqueue(operation))

  return {
    // Trimming happens inside the operation, so that an error from a field that isn't a string
    // also becomes a refusal.
    renameElement: ({ newName, ...element }) => run(() => rename(trimmed(element), newName.trim())),
    deleteElement: (element) => run(() => remove(trimmed(element))),
  }

  async function rename(request: ElementDeleteRequest, newName: string): Promise<ElementOpResult> {
    const refusal = checkRenameRequest(request, newName)
    if (refusal) return refusal
    const gated = await resolveAndGate(deps, request)
    if (!gated.ok) return gated
    const { root, element, relPath, absPath } = gated

    // The file stays in its folder and only its base name changes: `Pkg/Pkg/AxClass/Foo.xml`
    // becomes `Pkg/Pkg/AxClass/Bar.xml`. Index paths use forward slashes, hence `posix`.
    const folder = posix.dirname(relPath)
    const newPath = posix.join(folder, `${newName}.xml`)
    const target = resolveInsideAotRoot(root, newPath)
    if (!target) return refuse('the target path would escape the AOT root — rename refused')
    const fileExists = refuse(
      `an element file named ${newName}.xml already exists in ${folder} — rename refused`,
    )
    // This spares the preparation when the name is plainly taken. A file that appears later is
    // caught by the EEXIST branch below.
    if (existsSync(target)) return fileExists
    // The return value isn't used: a name that is taken elsewhere stops the rename by a rejection.
    await checkNewName(deps.findNamesake, { type: element.type, name: newName, model: element.model })

    // Both are done before `changeFiles` is entered, so that their slow work doesn't take place
    // inside it. `describeOldNameUses` turns its failures into `undefined`, so only the
    // preparation can end the rename here.
    const [planRewrites, oldNameUses] = await Promise.all([
      prepareRewrites(gated, newName),
      describeOldNameUses(element, newName),
    ])
    return deps.changeFiles(async () => {
      // Read only now, because a save may just have replaced it.
      const text = await readTextFileVerbatim(absPath)
      // Git would take the new file for one without a conflict.
      if (hasConflictMarkers(text)) return refuse(unmergedMessage(relPath))
      // Only the text task is inside this `try`. Nothing has been written yet, so the message can
      // promise that the file was left untouched.
      let content: string
      try {
        content = await deps.runTextTask('renameElement', text, element.name, newName)
      } catch (error) {
        return refuse(
          `the XML <Name> rewrite was refused (${messageOf(error)}) — the file was left untouched`,
        )
      }
      // Both hashes leave out the byte order mark, so a text that is held without one still
      // matches.
      const renamed = {
        from: absPath,
        to: target,
        element: {
          oldName: element.name,
          newName,
          oldHash: textHash(stripByteOrderMark(text)),
          newHash: textHash(stripByteOrderMark(content)),
        },
      }
      let projects: ChangedProjects
      try {
        // A rename is a new file plus the removal of the old one. `oldText` is the text from which
        // `content` was made.
        projects = await changeWithProjects(element.name, await planRewrites(), {
          name: `Renaming ${element.name} to ${newName}`,
          create: [{ path: target, content }],
          decisiveStep: { kind: 'remove', path: absPath, oldText: text },
          renamed,
          onDecided() {
            deps.log(`renamed ${relPath} to ${newPath}`)
            // The new file is indexed directly; the package rescan then also notices that the old
            // one is gone. Neither is awaited, unlike the unsaved texts, which are waited for once
            // the rename has been reported.
            logIndexFailure(deps.reindexFiles([newPath]))
            reindexPackageOf(relPath)
            deps.reportFileChanges({ renamed })
            return deps.unsavedTextsSettled()
          },
        })
      } catch (error) {
        // The target was created after the `existsSync` check, so the answer is the same as there.
        // Other errors go on to `refuseOnError`.
        if (errorCode(error) === 'EEXIST') return fileExists
        throw error
      }
      deps.broadcast('projects:changed', { kind: 'element-rename' })
      return { ok: true, newPath, ...(oldNameUses && { oldNameUses }), ...projects }
    })
  }

  /** Call this before the rename, because the index needs some time to follow it. */
  async function describeOldNameUses({ type, name }: IndexElementRow, newName: string) {
    // The uses are only a note in the result, so failing to list them must not stop the rename.
    try {
      const { uses, partial } = await deps.findUses({ type, name })
      // An element that names itself will be found under its new name. With uses in Foo and Baz,
      // renaming Foo to Bar lists Bar and Baz.
      const isItself = (use: MemberUse) => use.type === type && sameName(use.name, name)
      const after = uses.map((use) => (isItself(use) ? { ...use, name: newName } : use))
      if (after.length > 0) return `the old name is still used by ${nameUses({ uses: after, partial })}`
      // An empty list from a partial index doesn't prove that there are no uses.
      return partial ? "the old name may still be used: the index isn't complete yet" : undefined
    } catch (error) {
      deps.log(`the uses of ${name} can't be listed: ${messageOf(error)}`)
      return undefined
    }
  }

  async function remove(request: ElementDeleteRequest): Promise<ElementOpResult> {
    if (!request.name || !request.axType) return refuse('projects:deleteElement needs (name, axType)')
    const gated = await resolveAndGate(deps, request)
    if (!gated.ok) return gated
    const { element, relPath, absPath } = gated
    // `null` instead of a new name plans the removal of the references.
    const planRewrites = await prepareRewrites(gated, null)
    const projects = await changeWithProjects(element.name, await planRewrites(), {
      name: `Deleting ${element.name}`,
      decisiveStep: { kind: 'recycle', path: absPath },
      onDecided() {
        deps.log(`moved ${relPath} to the recycle bin`)
        reindexPackageOf(relPath)
        deps.reportFileChanges({ removed: [absPath] })
      },
    })
    deps.broadcast('projects:changed', { kind: 'element-delete' })
    return { ok: true, trashed: true, ...projects }
  }

  function prepareRewrites(
    { element: { name, type: axType, model }, isUnique }: Pick<GatedElement, 'element' | 'isUnique'>,
    newName: string | null,
  ) {
    return prepareProjectRewrites(deps, { name, axType, model, isUnique }, newName)
  }

  /** Changes the element's file and all projects in one operation. */
  async function changeWithProjects(
    name: string,
    { rewrites, unchangedIn, unmerged }: ProjectRewritePlan,
    { onDecided, ...operation }: FileOperation & { onDecided(): unknown },
  ): Promise<ChangedProjects> {
    const { changeFiles } = deps
    // Projects that couldn't be updated are returned, not thrown, so the change to the element can
    // stand without them.
    const skipped = await runFileOperation(
      { ...operation, updates: rewrites },
      { recycle, onDecided, changeFiles },
    )
    for (const { path, error } of skipped) logSkippedProject(deps, name, path, error)
    // Only written projects count. If two projects have 2 and 1 references and the second is
    // skipped, `refsUpdated` is 2 and `notWritten` names the second.
    const written = rewrites.filter(({ path }) => !skipped.some((update) => update.path === path))
    const refsUpdated = written.reduce((total, { references }) => total + references, 0)
    const notWritten = skipped.map(({ path }) => basename(path))
    return {
      refsUpdated,
      ...(unchangedIn.length > 0 && { unchangedIn }),
      ...(unmerged.length > 0 && { unmerged }),
      ...(notWritten.length > 0 && { notWritten }),
    }
  }

  async function recycle(path: string) {
    try {
      await deps.trash(path)
    } catch (error) {
      throw new Error(`the recycle bin is unavailable (${messageOf(error)}) — the file was left untouched`, {
        cause: error,
      })
    }
  }

  function reindexPackageOf(relPath: string) {
    // The first segment is the package: `Pkg/Pkg/AxClass/Foo.xml` gives `Pkg`. `split` returns at
    // least one item, so the assertion holds.
    logIndexFailure(deps.reindexPackages([relPath.split('/')[0]!]))
  }

  function logIndexFailure(indexing: Promise<unknown>) {
    // Callers don't await the indexing, so without this `catch` a failure would be an unhandled
    // rejection.
    indexing.catch((error) => deps.log(`re-index failed: ${messageOf(error)}`))
  }
}

function trimmed({ name, axType, model }: ElementDeleteRequest): ElementDeleteRequest {
  return { name: name.trim(), axType: axType.trim(), model: model?.trim() }
}

/**
 * Returns `undefined` if the rename may go on. It needs nothing but the request, so it runs before
 * the gates.
 */
function checkRenameRequest(
  { name, axType }: ElementDeleteRequest,
  newName: string,
): ElementOpResult | undefined {
  if (!name || !axType || !newName) return refuse('projects:renameElement needs (name, axType, newName)')
  if (!RENAME_SUPPORTED_TYPES.some((type) => sameName(type, axType))) {
    return {
      ok: false,
      unsupported: true,
      reason: `rename is unsupported for ${axType} — rename it by hand in Explorer`,
    }
  }
  const invalid = validateName(newName)
  if (invalid) return refuse(`invalid new element name: ${invalid}`)
  const misnamed = checkNameForm(name, newName)
  if (misnamed) return refuse(`invalid new element name: ${misnamed}`)
  return sameName(name, newName) ? refuse('the new name equals the current name — nothing to do') : undefined
}

/** An extension such as "CustTable.Fleet" is named after the element that it extends. */
function checkNameForm(name: string, newName: string): string | undefined {
  // Keeps the dot: "CustTable.Fleet" gives "CustTable.". Without a dot, `indexOf` returns -1, the
  // slice is empty and the whole new name must be an identifier.
  const extended = name.slice(0, name.indexOf('.') + 1)
  if (!extended) return checkIdentifier('an element name', newName)
  if (!sameName(newName.slice(0, extended.length), extended))
    return `the name of this extension must begin with "${extended}"`
  // For "CustTable.Rental" only "Rental" is checked, since the prefix with its dot wouldn't pass
  // as one identifier.
  return checkIdentifier(`what follows "${extended}"`, newName.slice(extended.length))
}
