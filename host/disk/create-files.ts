import { existsSync, renameSync } from 'node:fs'
import { link, mkdir, open, readdir, rmdir, stat } from 'node:fs/promises'
import { basename, dirname, resolve } from 'node:path'
import { createEmitter } from '@tarn-forge/common/emitter'
import { errorCode } from '@tarn-forge/common/error-code'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isMissing } from '@tarn-forge/common/is-missing'
import { removePath } from '@tarn-forge/common/remove-path'
import { validateName } from '@tarn-forge/common/validate-name'
import { checkFileText } from './check-file-text'
import type { FileContent } from './replace-file'
import { retryIfLocked } from './retry-if-locked'
import { temporaryFileBeside } from './temporary-file'

const created = createEmitter<[paths: string[]]>()
/** Called with the files that `createFiles` has created. Returns an unsubscribe function. */
export const onCreated = created.on

export interface NewFile {
  path: string
  content: FileContent
}

/**
 * Creates all of the files, with any missing folders, or none of them. An existing file is never replaced: the
 * error then has the code "EEXIST", also for a name that differs only in letter case. Names that Windows can't hold
 * are refused on every system.
 *
 * `finalStep` runs once all files exist; if it fails, they are removed too. If the rollback can't remove a file,
 * the error names it.
 */
export async function createFiles(files: readonly NewFile[], finalStep?: () => unknown): Promise<void> {
  for (const { path, content } of files) {
    const refusal = validateName(basename(path))
    if (refusal) throw new Error(refusal)
    if (typeof content === 'string') checkFileText(path, content)
  }
  await assertNamesAreFree(files.map(({ path }) => resolve(path)))
  const createdFiles: string[] = []
  const createdFolders: string[] = []
  try {
    for (const { path, content } of files) {
      createdFolders.push(...(await createFolder(dirname(resolve(path)))))
      await createFile(path, content)
      createdFiles.push(path)
    }
    await finalStep?.()
  } catch (error) {
    const remaining = await rollBack(createdFiles, createdFolders)
    if (remaining.length === 0) throw error
    throw new Error(`${messageOf(error)}; could not remove ${remaining.join(', ')}`, { cause: error })
  }
  created.emit(createdFiles)
}

/** The file appears under its name only when it is complete, so a killed process leaves no partial one. */
async function createFile(path: string, content: FileContent) {
  const temporary = temporaryFileBeside(path)
  try {
    const file = await open(temporary.path, 'wx')
    try {
      await file.writeFile(content)
      await file.sync()
    } finally {
      await file.close()
    }
    await publish(temporary.path, path)
  } catch (error) {
    throw temporary.explain(error)
  } finally {
    temporary.dispose()
  }
}

/** A rename would replace a file that another program has just created; a link fails. Not every disk has links. */
async function publish(temporaryPath: string, path: string) {
  try {
    await link(temporaryPath, path)
  } catch (error) {
    if (errorCode(error) === 'EEXIST') throw error
    if (existsSync(path)) throw Object.assign(new Error(`${path} already exists`), { code: 'EEXIST', path })
    retryIfLocked(() => renameSync(temporaryPath, path))
  }
}

/** Ignores letter case on every system, because the files must also be able to coexist on Windows. */
async function assertNamesAreFree(paths: string[]) {
  const takenByFolder = new Map<string, Set<string>>()
  for (const path of paths) {
    const folder = dirname(path)
    const taken = takenByFolder.get(folder) ?? (await lowerCaseNamesIn(folder))
    const name = basename(path).toLowerCase()
    if (taken.has(name)) throw Object.assign(new Error(`${path} already exists`), { code: 'EEXIST', path })
    takenByFolder.set(folder, taken.add(name))
  }
}

async function lowerCaseNamesIn(folder: string): Promise<Set<string>> {
  try {
    return new Set((await readdir(folder)).map((name) => name.toLowerCase()))
  } catch (error) {
    if (isMissing(error)) return new Set()
    throw error
  }
}

/** Returns the folders that had to be created, outermost first. */
async function createFolder(folder: string): Promise<string[]> {
  const parent = dirname(folder)
  const mustCreateParent = parent !== folder && (await stat(parent).then(() => false, isMissing))
  const created = mustCreateParent ? await createFolder(parent) : []
  // With `recursive`, mkdir returns undefined for a folder that already exists.
  return (await mkdir(folder, { recursive: true })) ? [...created, folder] : created
}

/** Returns the files that could not be removed. */
async function rollBack(files: string[], folders: string[]): Promise<string[]> {
  const remaining: string[] = []
  for (const file of files) {
    await removePath(file).catch(() => remaining.push(file))
  }
  for (const folder of folders.toReversed()) {
    await rmdir(folder).catch(() => {
      // The folder is not empty: a file remains, or another program has added one.
    })
  }
  return remaining
}
