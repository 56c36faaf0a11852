import { realpath } from 'node:fs/promises'
import { basename, dirname, join, resolve, sep } from 'node:path'
import { sentTables, type ViewOptions } from '@tarn-forge/ai-tools'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isMissing } from '@tarn-forge/common/is-missing'
import { sameName } from '@tarn-forge/common/model-rules'
import { textHash } from '@tarn-forge/common/text-hash'
import { elementModelOfFile, isMicrosoftModel } from '@tarn-forge/metadata-index/models'
import { createFiles } from '../disk/create-files'
import { isInside, relativeToMetadataRoot } from '../disk/inside'
import { readTextFile } from '../disk/text-file'
import { saveText } from '../files/save-text'
import { waitForGit } from '../git/wait-for-git'
import type { HostContext } from '../host-context'
import { scanModels } from '../models/descriptors'

export interface MetadataFilesDeps extends Pick<HostContext, 'runTextTask' | 'changeFiles'> {
  getAotRoot(): string
  /** Returns the fields that a form lists for a data source of this table, or undefined if they aren't known. */
  findDataSourceFields(table: string): Promise<string[] | undefined>
  /** Receives the path of a written file, relative to the metadata root. */
  onWritten(relPath: string): void
  hasUnsavedEdits(path: string): boolean
  /** Once aborted, no file is written any more. */
  signal: AbortSignal
}

/** A write that has been worked out but not made. */
export interface PreparedWrite {
  /** Null for a new file. */
  current: string | null
  /** Null if the fields can't be applied to the target. */
  proposed: string | null
  /** Why `proposed` is null. */
  refusal?: string
  /** Whether the file is open with edits that couldn't be saved after this write. */
  hasUnsavedEdits(): boolean
  /**
   * Writes exactly `proposed`, or returns false if that changes nothing. Rejects if the write isn't allowed or the
   * file has changed since.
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
  runTextTask,
  changeFiles,
  onWritten,
  hasUnsavedEdits,
  signal,
}: MetadataFilesDeps) {
  async function write({ root, path, relPath }: Target, current: string | null, proposed: string) {
    if (!/\.xml$/i.test(relPath)) throw new Error('invalid path: an element file must end in .xml')
    await assertNotMicrosoft(root, relPath)
    await waitForGit(path)
    const present = await readIfExists(path)
    if (present !== current)
      throw new Error(`${basename(path)} has changed since the preview was made; read it again`)
    if (proposed === current) return false
    signal.throwIfAborted()
    if (current === null) await createFiles([{ path, content: proposed }])
    else saveText(path, proposed, textHash(current))
    onWritten(relPath)
    return true
  }

  /** Never rejects. If the text can't be worked out, `commit` fails with the reason. */
  async function prepareWrite(path: string, fields: unknown): Promise<PreparedWrite> {
    let current: string | null = null
    try {
      const target = await resolveTarget(getAotRoot(), path)
      current = await readIfExists(target.path)
      const tableFields = new Map(
        await Promise.all(
          sentTables(fields).map(async (table) => [table, await findDataSourceFields(table)] as const),
        ),
      )
      const proposed = await runTextTask('proposeText', target.relPath, current, fields, tableFields)
      const paths = [target.path, join(target.root, target.relPath)]
      return {
        current,
        proposed,
        hasUnsavedEdits: () => paths.some(hasUnsavedEdits),
        commit: () => changeFiles(() => write(target, current, proposed)),
      }
    } catch (error) {
      return {
        current,
        proposed: null,
        refusal: messageOf(error),
        hasUnsavedEdits: () => false,
        commit: () => Promise.reject(error),
      }
    }
  }

  return {
    prepareWrite,
    writeFile: async (path: string, fields: unknown) => (await prepareWrite(path, fields)).commit(),
    async viewFile(path: string, options: ViewOptions) {
      const target = await resolveTarget(getAotRoot(), path)
      return runTextTask('viewElement', await readTextFile(target.path), options)
    },
  }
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
  if (!relPath) throw outside
  // Only a model's folder has type folders. A missing one is created with the first element of its type.
  if (newFolder && relPath.split(sep).length !== 4) throw noFolder
  return { root, path, relPath }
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
