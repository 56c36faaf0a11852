import { readFile } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { isMissing } from '@tarn-forge/common/is-missing'
import { sameName } from '@tarn-forge/common/model-rules'
import { fieldsOf } from '@tarn-forge/common/type-guards'
import { listFolder } from '@tarn-forge/metadata-index/list-folder'
import { relativeInside, resolveLinks } from '../disk/inside'
import { createStateFile } from '../disk/state-file'
import { findGitdir, findRepo } from '../git/find-repo'
import type { HostContext } from '../host-context'
import { readModelFolders } from './package-sources'

/** The developer has cancelled the question whether a package is their own. */
export class OwnerUnknownError extends Error {}

/** Git's index stores the length of longer paths as this. */
const MAX_LENGTH = 0xfff
/** The version of git's index that stores only how each path differs from the one before. Few repositories use it. */
const SHORTENED_PATHS = 4

/**
 * Returns who has made a package that has compiled code, but no sources. Visual Studio creates a folder for each new
 * model, which a vendor's package lacks. Git removes empty folders, though, if it tracks the package; a vendor's package
 * that it tracks has its code there, too.
 */
export async function guessOwner(packageFolder: string): Promise<'developer' | 'vendor' | 'unclear'> {
  const descriptors = join(packageFolder, 'Descriptor')
  const models = (await listFolder(descriptors).catch(() => [])).map(({ name }) =>
    name.replace(/\.xml$/i, ''),
  )
  const folders = [...(await readModelFolders(packageFolder)).keys()]
  if (folders.some((folder) => models.some((model) => sameName(model, folder)))) return 'developer'
  const repository = models.length > 0 && (await findRepo(descriptors))
  if (!repository) return 'vendor'
  const index = await readIndex(repository)
  if (!index) return 'unclear'
  const top = await resolveLinks(repository)
  const isTracked = async (folder: string) => {
    const path = relativeInside(top, await resolveLinks(folder))
    return path !== null && hasFiles(index, path)
  }
  return (await isTracked(descriptors)) && !(await isTracked(join(packageFolder, 'bin')))
    ? 'unclear'
    : 'vendor'
}

/** Returns null if its paths can't be searched now: it is locked or damaged, or they are shortened. */
async function readIndex(repository: string): Promise<Buffer | null> {
  const path = join(await findGitdir(repository), 'index')
  try {
    const index = await readFile(path)
    return index.readUInt32BE(4) === SHORTENED_PATHS ? null : index
  } catch (error) {
    return isMissing(error) ? Buffer.alloc(0) : null
  }
}

function hasFiles(index: Buffer, folder: string): boolean {
  const start = `${folder.replaceAll(sep, '/')}/`
  for (let at = index.indexOf(start); at >= 0; at = index.indexOf(start, at + 1)) {
    // Each path follows its length. Another folder's path can end with this one.
    const length = index.readUInt16BE(at - 2) & MAX_LENGTH
    if (length === Math.min(index.indexOf(0, at) - at, MAX_LENGTH)) return true
  }
  return false
}

/** Asks the developer, once for each package. */
export interface OwnerQuestion {
  /** Returns the remembered answer, or undefined. */
  find(packageFolder: string): Promise<boolean | undefined>
  /** Returns whether the package is the developer's own. Rejects with an `OwnerUnknownError`. */
  ask(packageFolder: string, name: string): Promise<boolean>
}

export function createOwnerQuestion({
  shell,
  selfTest,
}: Pick<HostContext, 'shell' | 'selfTest'>): OwnerQuestion {
  const file = createStateFile(join(shell.dataFolder, 'package-owners.json'))
  const questions = new Map<string, Promise<boolean>>()
  // The package store can have the links of another customer later.
  const keyOf = (packageFolder: string) => resolveLinks(join(packageFolder, 'Descriptor'))

  function load() {
    const content = file.read()
    return content.kind === 'loaded' ? fieldsOf(content.value) : {}
  }

  function findAnswer(key: string) {
    const answer = load()[key]
    return typeof answer === 'boolean' ? answer : undefined
  }

  async function showQuestion(key: string, name: string) {
    const over = shell.focusedWindow() ?? shell.windows()[0]
    if (!over || selfTest) return false
    const answer = await shell.showMessage(
      {
        type: 'question',
        title: 'Tarnforge',
        message: `Is the package "${name}" your own?`,
        detail: `It has compiled code, but no sources. Either its last element was deleted, or a vendor has delivered it like this. A build replaces that code: if the package is a vendor's, its code is lost.\n\nYour answer is remembered.`,
        buttons: ['It Is My Own', "It Is a Vendor's", 'Cancel'],
        defaultButton: 2,
      },
      over,
    )
    if (answer === 2)
      throw new OwnerUnknownError(`cancelled: it isn't known whether the package "${name}" is your own`)
    await file.write({ ...load(), [key]: answer === 0 })
    return answer === 0
  }

  return {
    find: async (packageFolder) => findAnswer(await keyOf(packageFolder)),
    async ask(packageFolder, name) {
      const key = await keyOf(packageFolder)
      const open = questions.get(key) ?? findAnswer(key)
      if (open !== undefined) return open
      const question = showQuestion(key, name).finally(() => questions.delete(key))
      questions.set(key, question)
      return question
    },
  }
}
