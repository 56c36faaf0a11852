/*
 * Lists, creates, edits and deletes the models of the metadata root by working on their descriptor
 * files. A change gets its turn and a fresh scan from `enqueueChange`; once files have changed,
 * `publish` drops the shared scan, starts re-indexing and tells the listeners. Changes that must
 * wait for the prebuilt check or for the user's answer take two turns, and the second repeats the
 * lookups and checks, because the disk may have changed in between. Plain listing takes no turn,
 * and readers that ask at the same time share one scan.
 */
import { lstatSync, readlinkSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { findModel, includesName, modelFolder, moduleOf, sameName } from '@tarn-forge/common/model-rules'
import type { ModelDescriptorPatch } from '@tarn-forge/xml-metadata/model-descriptor'
import { type OmitPrebuilt, refusePrebuilt } from '../build/prebuilt-packages'
import { changeInTurn } from '../disk/change-in-turn'
import { deletePermanently } from '../disk/delete-permanently'
import { runFileOperation } from '../disk/file-operation'
import type { FileChanges, ReportFileChanges } from '../explorer/report-file-changes'
import type { HostContext } from '../host-context'
import type { DesktopShell } from '../shell/desktop-shell'
import type {
  AddedReference,
  CreateModelRequest,
  DeleteModelResult,
  ModelRecord,
  ModelsChangedEvent,
  ReferenceDiff,
  WrittenDescriptor,
} from './channels'
import {
  damagedDescriptorMessage,
  loadDescriptorFormat,
  type ModelScan,
  realPathOf,
  scanModels,
  writeDescriptor,
} from './descriptors'
import { findSubfolder } from './destination'
import { planNewModel } from './new-model'
import { indexReferences } from './reference-graph'

/**
 * The root and the reason for a refusal are functions, because their answers can change while the
 * service lives.
 */
interface ModelServiceDeps extends Pick<HostContext, 'runTextTask' | 'changeFiles'> {
  /** The metadata root; "" while there is none. */
  aotRoot(): string
  omitPrebuilt: OmitPrebuilt
  /** Returns the reason while models must not be changed. */
  mutationUnavailable(): string | undefined
  /**
   * Resolves to false if the user declines; `delete` then returns a canceled result.
   */
  confirm(message: string, detail: string): Promise<boolean>
  /**
   * A rejection doesn't make `delete` throw: its result then says that permanent deletion is
   * possible.
   */
  trash(path: string): Promise<void>
  finishBeforeQuit: DesktopShell['finishBeforeQuit']
  /** Takes paths relative to the metadata root. */
  reindexFiles(relPaths: string[]): Promise<unknown>
  /**
   * Used after a deletion; the other changes re-index just the descriptor they wrote.
   */
  reindexAll(): Promise<unknown>
  reportFileChanges: ReportFileChanges
  /**
   * Called once the files have changed, without waiting for the re-index to end.
   */
  onChanged(event: ModelsChangedEvent): void
  log(line: string): void
}

/**
 * The models of the metadata root. Every operation reads the descriptors from disk, so it works while the index is
 * being built. A refusal is thrown as an error with a message for the user.
 */
export interface ModelService {
  /** Sorted by name; empty if the root has no readable descriptor. */
  list(): Promise<ModelRecord[]>
  create(request: CreateModelRequest): Promise<WrittenDescriptor>
  /**
   * `references` is a difference that is applied to the list stored at the time of writing, so
   * references that were added meanwhile are kept.
   */
  update(
    name: string,
    patch: ModelDescriptorPatch,
    references?: ReferenceDiff,
  ): Promise<{ descriptorPath: string }>
  /**
   * If the module is referenced already, the result has `already: true` and nothing is written.
   */
  addReference(name: string, reference: string): Promise<AddedReference>
  removeReference(name: string, reference: string): Promise<WrittenDescriptor>
  /** A declined confirmation and a failing recycle bin are returned, not thrown. */
  delete(name: string, permanent: boolean): Promise<DeleteModelResult>
}

export function createModelService(deps: ModelServiceDeps): ModelService {
  /** Shared by the readers that ask while it runs. */
  let runningScan: { root: string; result: Promise<ModelScan> } | undefined

  /** Runs changes one at a time, each on a fresh scan, so that none is lost or checked against stale references. */
  function enqueueChange<T>(change: (root: string, scan: ModelScan) => T | Promise<T>): Promise<T> {
    const refusal = deps.mutationUnavailable()
    // Read when the change is requested, not when its turn comes. A change that waits keeps this
    // root even if another one is opened meanwhile.
    const root = deps.aotRoot()
    if (refusal || !root) return Promise.reject(new Error(refusal ?? 'open an AOT folder first'))
    const result = changeInTurn(root, deps.changeFiles, async () => change(root, await scanModels(root)))
    return deps.finishBeforeQuit('changing a model', result)
  }

  // Must be called after the files have changed, since `reindexing` has already started by then. A
  // failing re-index is only logged: the change on disk stands, and its caller must not see it as
  // failed.
  function publish(kind: ModelsChangedEvent['kind'], changes: FileChanges, reindexing: Promise<unknown>) {
    // A scan that is still running may have read the old descriptors. Forgetting it makes the next
    // `list` start a new one, while readers that already wait for it still get its result.
    runningScan = undefined
    reindexing.catch((error) => deps.log(`models: re-index failed: ${messageOf(error)}`))
    deps.onChanged({ kind })
    deps.reportFileChanges(changes)
  }

  /** Like `enqueueChange`, for a model that the developer writes. */
  async function changeModel<T>(
    name: string,
    change: (root: string, scan: ModelScan, model: ModelRecord) => T | Promise<T>,
  ): Promise<T> {
    // This turn finds the package and refuses unknown, damaged and Microsoft models early. The
    // prebuilt check then runs between the turns and holds up no other change. The model is looked
    // up again afterwards, because another change may have edited or removed it.
    const { packageFolder } = await enqueueChange((_root, scan) => findMutable(scan, name))
    await refusePrebuilt(packageFolder, deps.omitPrebuilt)
    return enqueueChange((root, scan) => change(root, scan, findMutable(scan, name)))
  }

  // Replaces the whole list of references, so it must run inside a change, with a list derived
  // from that change's scan. Otherwise it could overwrite a reference written in between.
  async function writeReferences(root: string, { descriptorPath }: ModelRecord, moduleReferences: string[]) {
    await writeDescriptor(deps.runTextTask, root, descriptorPath, { moduleReferences })
    publish('reference', { changed: [resolve(root, descriptorPath)] }, deps.reindexFiles([descriptorPath]))
    return { descriptorPath, moduleReferences }
  }

  return {
    async list() {
      const root = deps.aotRoot()
      // A scan of another root is never shared: after a switch of roots the next reader starts its
      // own.
      if (runningScan?.root !== root) runningScan = { root, result: scanModels(root) }
      const scan = runningScan
      try {
        return (await scan.result).models
      } finally {
        // During the wait, `publish` or a reader of another root may have replaced the scan.
        // Clearing without this comparison would drop the newer one.
        if (runningScan === scan) runningScan = undefined
      }
    },

    async create(request) {
      // This first plan serves to refuse early and to learn the package for the prebuilt check. It
      // isn't written: two requests without an id could both get the same free id here, and
      // planning again on a fresh scan lets the later one see the model of the earlier one.
      const plan = await enqueueChange((_root, scan) => planNewModel(request, scan))
      await refusePrebuilt(plan.descriptor.module, deps.omitPrebuilt)
      return enqueueChange(async (root, scan) => {
        const { descriptor, warning } = planNewModel(request, scan)
        const { name, module, moduleReferences } = descriptor
        // The scan knows models by their descriptors, so it doesn't show a folder that was left in
        // the package without one.
        const existing = findSubfolder(root, module, name)
        if (existing) throw new Error(`package "${module}" already has a folder "${existing}"`)
        // For a model Foo in the module Bar this is `Bar/Descriptor/Foo.xml`, and the elements go
        // into `Bar/Foo`.
        const descriptorPath = `${module}/Descriptor/${name}.xml`
        const path = resolve(root, descriptorPath)
        const folder = join(root, module, name)
        const content = (await loadDescriptorFormat()).serializeModelDescriptor(descriptor)
        await runFileOperation({
          name: `Creating the model ${name}`,
          create: [{ path, content }],
          decisiveStep: { kind: 'create-folder', path: folder },
        })
        deps.log(`models: created model ${name} (${path})`)
        // The package folder is reported too, since it may be new.
        const changed = [join(root, module), folder, path]
        publish('create', { changed }, deps.reindexFiles([descriptorPath]))
        return { descriptorPath, moduleReferences, ...(warning && { warning }) }
      })
    },

    update: (name, parameters, references) =>
      changeModel(name, async (root, scan, model) => {
        // With a difference given, the computed list replaces any `moduleReferences` in the
        // parameters.
        const patch = references
          ? { ...parameters, moduleReferences: withChanges(model.moduleReferences, references) }
          : parameters
        const index = indexReferences(scan.models)
        for (const reference of patch.moduleReferences ?? []) {
          // References that the model already has are not checked, so a cycle that is already
          // stored doesn't block an unrelated update.
          if (includesName(model.moduleReferences, reference)) continue
          const refusal = index.cycleRefusal(model, index.resolveReference(reference).module)
          if (refusal) throw new Error(refusal)
        }
        const { descriptorPath } = model
        await writeDescriptor(deps.runTextTask, root, descriptorPath, patch)
        publish('update', { changed: [resolve(root, descriptorPath)] }, deps.reindexFiles([descriptorPath]))
        return { descriptorPath }
      }),

    addReference: (name, reference) =>
      changeModel<AddedReference>(name, async (root, scan, model) => {
        if (!reference.trim()) throw new Error('models:addReference needs a reference name')
        const index = indexReferences(scan.models)
        const { module, warning } = index.resolveReference(reference.trim())
        const { moduleReferences } = model
        // Compares the resolved module, not the name as typed, because the module is what gets
        // stored.
        if (includesName(moduleReferences, module)) return { already: true, moduleReferences }
        const refusal = index.cycleRefusal(model, module)
        if (refusal) throw new Error(refusal)
        const written = await writeReferences(root, model, withReference(moduleReferences, module))
        return { ...written, ...(warning && { warning }) }
      }),

    removeReference: (name, reference) =>
      changeModel(name, async (root, scan, model) => {
        const wanted = reference.trim()
        if (!wanted) throw new Error('models:removeReference needs a reference name')
        // The user may name a model, while descriptors refer to modules. For a model Foo of the
        // module Bar, a stored "Bar" or "Foo" matches. A name without a scanned model is still
        // compared as typed, so that a dangling reference can be removed.
        const target = findModel(scan.models, wanted)
        const spellings = target ? [moduleOf(target), wanted] : [wanted]
        const position = model.moduleReferences.findIndex((stored) => includesName(spellings, stored))
        if (position < 0) throw new Error(`model "${model.name}" does not reference "${wanted}"`)
        return writeReferences(root, model, model.moduleReferences.toSpliced(position, 1))
      }),

    async delete(name, permanent) {
      const plan = (root: string, scan: ModelScan) => planDeletion(root, findMutable(scan, name), scan)
      // Only the checks are in a change: no other one may wait for the user's confirmation.
      const { model, paths, dependents } = await enqueueChange(plan)
      const effect = permanent ? 'deleted permanently, without the Recycle Bin' : 'moved to the Recycle Bin'
      const subject = paths.length > 1 ? 'The folder and the descriptor are' : 'The folder is'
      // The package can be linked from a repository.
      const deletedPaths = await Promise.all(paths.map(realPathOf))
      const details = [
        deletedPaths.join('\n'),
        `${subject} ${effect}; every element XML inside is deleted with it.`,
        ...(dependents.length > 0
          ? [`These models reference its package and may use its elements: ${dependents.join(', ')}`]
          : []),
      ]
      if (!(await deps.confirm(`Delete model "${model.name}"?`, details.join('\n\n'))))
        return { ok: false, reason: 'delete canceled by the user', canceled: true }
      // The confirmation may stay open for long, so the plan is made again and all its refusals
      // apply anew. If another model has joined the package meanwhile, the plan no longer holds
      // the whole package folder but the model's own paths, and the deletion stops here.
      if ((await enqueueChange(plan)).paths.join() !== paths.join())
        throw new Error(`the folders of model "${model.name}" have changed meanwhile; nothing was deleted`)
      return deps.finishBeforeQuit(`deleting the model ${model.name}`, remove(paths, permanent))
    },
  }

  // Deletes the paths in their given order, the model's folder before its descriptor. If the
  // folder fails, the descriptor remains, so the model is still listed and can be deleted later.
  async function remove(paths: string[], permanent: boolean): Promise<DeleteModelResult> {
    const removed: string[] = []
    try {
      for (const path of paths) {
        await (permanent ? deletePermanently(path, deps.changeFiles) : deps.trash(path))
        removed.push(path)
        deps.log(`models: ${permanent ? 'permanently deleted' : 'moved to recycle bin:'} ${path}`)
      }
      return { ok: true, trashed: !permanent }
    } catch (error) {
      const cause = permanent ? messageOf(error) : `recycle bin unavailable (${messageOf(error)})`
      // A failure after a success is possible only with two paths, so the folder is gone and the
      // descriptor is left.
      const reason =
        removed.length > 0 ? `the model's folder was deleted, but not its descriptor: ${cause}` : cause
      if (permanent) throw new Error(reason, { cause: error })
      return { ok: false, reason, canPermanentDelete: true }
    } finally {
      // Also runs after a failure, so that the index and the listeners learn of a partial
      // deletion. If nothing was removed, there is nothing to report.
      if (removed.length > 0) {
        publish('delete', { removed }, deps.reindexAll())
      }
    }
  }
}

/**
 * Removes first and then inserts one by one, so a name in both lists stays referenced. With A and
 * B stored, A removed and B and C added, B is skipped as present and the result is B, C.
 */
function withChanges(stored: string[], { added, removed }: ReferenceDiff): string[] {
  const kept = stored.filter((reference) => !includesName(removed, reference))
  return added.filter((reference) => !includesName(kept, reference)).reduce(withReference, kept)
}

/**
 * Inserts the reference in the order of names if the others are in it: when two developers append one each, git reports
 * a conflict.
 */
function withReference(stored: string[], added: string): string[] {
  const follows = (name: string, other: string) => name.toLowerCase() > other.toLowerCase()
  // `slice(1)` shifts the list by one, so `stored[index]` is the name before `name`. Equal
  // neighbours count as sorted.
  const isSorted = stored.slice(1).every((name, index) => !follows(stored[index]!, name))
  // Adding B to A, C finds C at position 1 and gives A, B, C. Adding B to the unsorted C, A gives
  // -1 and appends it, as does a name that comes after all others or an empty list.
  const position = isSorted ? stored.findIndex((name) => follows(name, added)) : -1
  return stored.toSpliced(position < 0 ? stored.length : position, 0, added)
}

/**
 * Finds a model that may be changed, or throws the reason why not. A damaged descriptor gets its
 * own message, since the model would otherwise seem not to exist.
 */
function findMutable({ models, damaged }: ModelScan, name: string): ModelRecord {
  const model = findModel(models, name)
  if (!model) {
    const file = findModel(damaged, name)
    if (file) throw new Error(damagedDescriptorMessage(file.descriptorPath))
    throw new Error(`model "${name}" was not found under the AOT root`)
  }
  if (model.microsoft) {
    // Without a publisher, only its name can have marked the model as Microsoft's.
    const publisher = model.publisher ?? '(no publisher — Application* prefix)'
    throw new Error(
      `model "${model.name}" is a Microsoft model (publisher ${publisher}) — Microsoft models are read-only in Tarnforge`,
    )
  }
  return model
}

/**
 * Returns what belongs to the model alone: the package folder or, if the package has other models, the model's folder
 * and its descriptor. `dependents` are the models that reference the package. Throws if the model can't be deleted.
 */
function planDeletion(root: string, model: ModelRecord, { models, damaged }: ModelScan) {
  const { name, packageFolder, descriptorPath } = model
  // A damaged descriptor belongs to a model too.
  const siblings = [
    ...models.filter((other) => other.descriptorPath !== descriptorPath),
    ...damaged.map((file) => ({ ...file, module: null })),
  ].filter((other) => sameName(other.packageFolder, packageFolder))

  // The module of a damaged descriptor is unknown and passed as null; without a result from
  // `modelFolder`, the model's name is taken.
  const folderOf = (other: Pick<ModelRecord, 'name' | 'module'>) =>
    modelFolder(other, packageFolder) ?? other.name
  const sharing = siblings.find((other) => sameName(folderOf(other), folderOf(model)))
  if (sharing)
    throw new Error(
      `model "${name}" shares its folder with model "${sharing.name}" — delete by hand in Explorer`,
    )
  // Undefined if the model has no folder on disk. In a package with other models, only the
  // descriptor is then planned for deletion.
  const ownFolder = findSubfolder(root, packageFolder, folderOf(model))
  const paths =
    siblings.length === 0
      ? [resolve(root, packageFolder)]
      : [...(ownFolder ? [resolve(root, packageFolder, ownFolder)] : []), resolve(root, descriptorPath)]
  // Deleting would remove only the link, and leave the files that the confirmation speaks of.
  const link = paths.find((path) => lstatSync(path).isSymbolicLink())
  if (link) {
    // A link's target may be relative to the folder that holds the link: `../repo/Foo` in `/aot`
    // means `/repo/Foo`.
    const target = resolve(dirname(link), readlinkSync(link))
    throw new Error(`model "${name}" is in a linked folder — delete by hand in Explorer: ${target}`)
  }

  // Last, so that nobody removes references to a model that can't be deleted anyway.
  const dependents = indexReferences(models).dependentsOf(model)
  // References name a module, not a model. While another model of the same module stays, they
  // still have a target, so the dependents don't block the deletion and are only shown in the
  // confirmation.
  const keepsModule = siblings.some((other) => sameName(moduleOf(other), moduleOf(model)))
  if (dependents.length > 0 && !keepsModule) {
    const names = dependents.map((dependent) => `"${dependent}"`).join(', ')
    throw new Error(
      `model "${name}" is referenced by ${names} — remove those references first (Update Model Parameters…)`,
    )
  }
  return { model, paths, dependents }
}
