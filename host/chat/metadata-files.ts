import { realpath } from 'node:fs/promises'
import { basename, dirname, join, resolve, sep } from 'node:path'
import { sentTables, type ViewOptions } from '@tarn-forge/ai-tools'
import { isMissing } from '@tarn-forge/common/is-missing'
import { sameName } from '@tarn-forge/common/model-rules'
import { textHash } from '@tarn-forge/common/text-hash'
import type { ChatToolCall } from '@tarn-forge/kimi-client'
import { elementModelOfFile, isMicrosoftModel } from '@tarn-forge/metadata-index/models'
import { type OmitPrebuilt, refusePrebuilt } from '../build/prebuilt-packages'
import { createFiles } from '../disk/create-files'
import { isInside, isRealPathInside, relativeToMetadataRoot } from '../disk/inside'
import { readTextFile } from '../disk/text-file'
import { saveText } from '../files/save-text'
import { waitForGit } from '../git/wait-for-git'
import type { HostContext } from '../host-context'
import { listDescriptors, scanModels } from '../models/descriptors'
import { withModelLineEnds } from '../models/destination'
import type { CheckChange } from '../scaffold/check-change'
import type { KnownFiles } from './known-files'
import { isNamesake } from './other-attachments'

export interface MetadataFilesDeps extends Pick<HostContext, 'runTextTask' | 'changeFiles'> {
  getAotRoot(): string
  /** Returns the fields that a form lists for a data source of this table, or undefined if they aren't known. */
  findDataSourceFields(table: string): Promise<string[] | undefined>
  omitPrebuilt: OmitPrebuilt
  /** Rejects what wouldn't compile. */
  checkChange: CheckChange
  /** Receives the path of a written file, relative to the metadata root. */
  onWritten(relPath: string): void
  hasUnsavedEdits(path: string): boolean
  /** Returns the present path of a file that was renamed since the start. */
  renamedTo(path: string): string | undefined
  /** The versions that the conversation knows. */
  knownFiles: KnownFiles
  /** The paths of attached files that belong to another metadata folder. */
  otherAttachments: readonly string[]
  /** Once aborted, no file is written any more. */
  signal: AbortSignal
}

interface Proposal {
  /** Null for a new file. */
  current: string | null
  proposed: string
  /** Whether it replaces something that this conversation has never read. */
  isUnread: boolean
  /** Whether the file is open with edits that couldn't be saved after this write. */
  hasUnsavedEdits: boolean
}

/** A write that has been worked out but not made. */
export interface PreparedWrite extends Proposal {
  /** Whether the file and its unsaved edits are still the same. */
  isCurrent(): Promise<boolean>
  /**
   * Writes exactly `proposed`, or returns false if that changes nothing. Rejects if the file has changed since.
   */
  commit(): Promise<boolean>
}

interface Target {
  root: string
  path: string
  relPath: string
}

const TYPE_FOLDER = /^Ax[A-Z]\w*$/

/** Reads and writes element files for the chat's tools. Paths come from the model and are not trusted. */
export function createMetadataFiles({
  getAotRoot,
  findDataSourceFields,
  checkChange,
  omitPrebuilt,
  runTextTask,
  changeFiles,
  onWritten,
  hasUnsavedEdits,
  renamedTo,
  knownFiles,
  otherAttachments,
  signal,
}: MetadataFilesDeps) {
  /** `current` is the file's text, or null if it no longer exists. */
  function changedError(path: string, current: string | null) {
    const name = basename(path)
    if (current !== null)
      return new Error(`${name} has changed since you last read it; read it again before you change it`)
    return new Error(`${describeLoss(path)}; read the element again before you change it`)
  }

  /** Returns what has happened to a file that no longer exists. */
  function describeLoss(path: string) {
    const newPath = renamedTo(path)
    return `${basename(path)} was ${newPath ? `renamed to ${basename(newPath)}` : 'renamed or deleted'} meanwhile`
  }

  async function write(target: Target, proposal: Proposal, fields: unknown) {
    const { path, relPath } = target
    const { current, proposed } = proposal
    await waitForGit(path)
    const present = await readIfExists(path)
    if (present !== current) throw changedError(path, present)
    if (proposed === current) return false
    if (!proposal.hasUnsavedEdits && pathsOf(target).some(hasUnsavedEdits))
      throw new Error(`the user has begun to edit ${relPath}; ask the user to save or revert the edits first`)
    signal.throwIfAborted()
    // The file is removed again if the reply is stopped while it is created, because the user is told so.
    if (current === null) await createFiles([{ path, content: proposed }], () => signal.throwIfAborted())
    else saveText(path, proposed, textHash(current))
    knownFiles.noteWritten(path, current, proposed, fields)
    onWritten(relPath)
    return true
  }

  /**
   * Works out what the model's fields make of the file. Rejects if the write isn't allowed, or if the model doesn't know
   * the file's present version. Edits made since `shown` was prepared are accepted if the write keeps them.
   */
  async function prepareWrite(path: string, fields: unknown, shown?: PreparedWrite): Promise<PreparedWrite> {
    const target = await resolveTarget(getAotRoot(), path)
    if (!/\.xml$/i.test(target.relPath)) throw new Error('invalid path: an element file must end in .xml')
    const current = await readIfExists(target.path)
    if (otherAttachments.some((other) => isNamesake(other, target.relPath, current !== null)))
      throw new Error(
        `the attached ${basename(path)} belongs to another metadata folder than the open one, whose ${target.relPath} is not changed in its place; ask the user to open the environment of the attached file, or to attach the open folder's own`,
      )
    await assertNotMicrosoft(target.root, target.relPath)
    await refusePrebuilt(target.relPath.split(sep)[0] ?? '', omitPrebuilt)
    const gap = knownFiles.findGap(target.path, current, fields)
    const isOtherFile = shown ? (shown.current === null) !== (current === null) : gap === 'changed'
    if (isOtherFile) throw changedError(target.path, current)
    const tableFields = new Map(
      await Promise.all(
        sentTables(fields).map(async (table) => [table, await findDataSourceFields(table)] as const),
      ),
    )
    const text = await runTextTask('proposeText', target.relPath, current, fields, tableFields)
    const proposed = current === null ? await withModelLineEnds(target.root, target.relPath, text) : text
    await checkChange({ relPath: target.relPath, current, proposed })
    if (shown && shown.current !== current) {
      const isKept =
        shown.current !== null &&
        current !== null &&
        (await runTextTask('keepsEdits', [shown.current, current], [shown.proposed, proposed]))
      if (!isKept) throw changedError(target.path, current)
    }
    const paths = pathsOf(target)
    const isUnsaved = paths.some(hasUnsavedEdits)
    const proposal = { current, proposed, isUnread: gap === 'unread', hasUnsavedEdits: isUnsaved }
    return {
      ...proposal,
      // While another program writes the file, it can't be read. `commit` compares it again.
      isCurrent: async () =>
        paths.some(hasUnsavedEdits) === isUnsaved &&
        (await readIfExists(target.path).catch(() => current)) === current,
      commit: () => changeFiles(() => write(target, proposal, fields)),
    }
  }

  return {
    prepareWrite,
    writeFile: async (path: string, fields: unknown) => (await prepareWrite(path, fields)).commit(),
    async viewFile(path: string, options: ViewOptions) {
      const target = await resolveTarget(getAotRoot(), path)
      const text = await readTextFile(target.path).catch((error: unknown) => {
        if (isMissing(error)) knownFiles.forget(target.path)
        throw error
      })
      const view = await runTextTask('viewElement', text, options)
      knownFiles.noteRead(target.path, text, view, options)
      return view
    },
    /** Returns why the result of a call that has read or written the file is outdated, or null if it isn't. */
    async findOutdated(path: string, call: ChatToolCall) {
      const target = await resolveTarget(getAotRoot(), path)
      const current = await readIfExists(target.path)
      const isChanged = knownFiles.findGap(target.path, current) === 'changed'
      if (isChanged || knownFiles.wasChangedAfter(target.path, call))
        return current === null ? describeLoss(target.path) : `${path} has changed since; read it again`
      if (!pathsOf(target).some(hasUnsavedEdits)) return null
      return unsavedEditsText(path)
    },
  }
}

export const unsavedEditsText = (files: string) =>
  `the tools don't see the unsaved edits that the user has made in ${files}`

/** An open document can have either path of a linked file. */
function pathsOf({ root, path, relPath }: Target) {
  return [path, join(root, relPath)]
}

/** Resolves links and Windows short names, so that neither can disguise a file's location or its model. */
async function resolveTarget(root: string, requested: string): Promise<Target> {
  if (requested.includes('..')) throw new Error("invalid path: '..' is not allowed")
  const outside = new Error(`invalid path: ${requested} is outside the metadata root`)
  const absolute = resolve(root, requested.replaceAll('\\', '/'))
  if (!root || !isInside(root, absolute)) throw outside
  const noFolder = new Error(`the folder ${dirname(requested)} does not exist`)
  const existing = await unlessMissing(realpath(dirname(absolute)))
  const newFolder = existing ? null : basename(dirname(absolute))
  if (newFolder && !TYPE_FOLDER.test(newFolder)) throw noFolder
  const parent = newFolder && (await unlessMissing(realpath(dirname(dirname(absolute)))))
  const folder = existing ?? (parent && join(parent, newFolder))
  if (!folder) throw noFolder
  const path = (await unlessMissing(realpath(absolute))) ?? join(folder, basename(absolute))
  const relPath = await relativeToMetadataRoot(root, path)
  if (!relPath || !(belongsToPackage(root, relPath) || (await isRealPathInside(root, path)))) throw outside
  // Only a model's folder has type folders. A missing one is created with the first element of its type.
  if (newFolder && relPath.split(sep).length !== 4) throw noFolder
  return { root, path, relPath }
}

/** Packages are often linked into the metadata folder. A link to any other folder opens none of its files. */
function belongsToPackage(root: string, relPath: string): boolean {
  const [packageFolder = '', model = '', type = '', file] = relPath.split(sep)
  const isMetadata = sameName(model, 'Descriptor') || (TYPE_FOLDER.test(type) && file !== undefined)
  return isMetadata && listDescriptors(root, packageFolder).length > 0
}

async function assertNotMicrosoft(root: string, relPath: string) {
  const [packageFolder = '', folder = ''] = relPath.split(sep)
  const models = (await scanModels(root)).models.filter((model) =>
    sameName(model.packageFolder, packageFolder),
  )
  const name = sameName(folder, 'Descriptor')
    ? basename(relPath).replace(/\.xml$/i, '')
    : elementModelOfFile(relPath, new Set(models.map((model) => model.name.toLowerCase())))
  // A file outside every model's folder is protected if its package holds a Microsoft model.
  const owner = models.find((model) => sameName(model.name, name)) ?? models.find((model) => model.microsoft)
  if (owner?.microsoft ?? isMicrosoftModel(name, null))
    throw new Error(
      `${owner?.name ?? name} is a Microsoft model and is read-only; write an extension in your own model`,
    )
}

function readIfExists(path: string): Promise<string | null> {
  return unlessMissing(readTextFile(path))
}

function unlessMissing<T>(work: Promise<T>): Promise<T | null> {
  return work.catch((error: unknown) => {
    if (isMissing(error)) return null
    throw error
  })
}
