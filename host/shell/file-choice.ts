import { mkdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve, sep } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { errorCode } from '@tarn-forge/common/error-code'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isMissing } from '@tarn-forge/common/is-missing'
import { isWholePath, unquoted } from '@tarn-forge/common/typed-path'
import { validateName } from '@tarn-forge/common/validate-name'
import { listFolder } from '@tarn-forge/metadata-index/list-folder'
import { createLineSplitter, runProcess } from '@tarn-forge/process-runner'
import { withDiskCasing } from '../disk/inside'
import type { FileDialogEntry, FileDialogView } from './overlay-messages'

export type Purpose = FileDialogView['purpose']

interface Listing {
  entries: FileDialogEntry[]
  problem?: string
}

type Choice = { path: string; folder: string } | { reason: string; canReplace: boolean }

const NO_SUCH_FOLDER = 'There is no such folder.'
const NOT_WHOLE = 'Type the whole path, or choose from the list.'

/** The dialog must open although the folder of the last one is on a lost network drive. */
const MAX_START_MS = 1000
/** Windows gives up on a lost network drive sooner. */
const MAX_DRIVES_MS = 120_000
/** Prints each drive as soon as it has responded. */
const LIST_DRIVES = `for (const letter of 'ABCDEFGHIJKLMNOPQRSTUVWXYZ') require('node:fs').access(letter + ':\\\\', (error) => error || console.log(letter + ':'))`

const byName = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

/** The folder that a dialog shows first, and the name that it proposes. */
export async function initialLocation(
  purpose: Purpose,
  defaultPath: string | undefined,
  lastFolder = homedir(),
): Promise<Pick<FileDialogView, 'folder' | 'name' | 'separator'>> {
  const path = resolve(lastFolder, defaultPath ?? '')
  const parent = dirname(path)
  const [isPathFolder, isParentFolder] = await Promise.all([path, parent].map(isFolderInTime))
  const [folder, name] = isPathFolder
    ? [path, '']
    : [isParentFolder ? parent : await reachable(lastFolder), purpose === 'folder' ? '' : basename(path)]
  return { folder: folder.endsWith(sep) ? folder : folder + sep, name, separator: sep }
}

/**
 * Lists a folder, subfolders first. If it can't be read, `problem` holds the reason. `onPart` receives what is known so
 * far of a list that can take long.
 */
export async function listTypedFolder(typed: string, onPart: (listing: Listing) => void): Promise<Listing> {
  try {
    if (typed === '' && process.platform === 'win32') return { entries: await listDrives(onPart) }
    const folder = expand(typed)
    const items = await listFolder(folder)
    const entries = await Promise.all(
      items.map(async (item) => ({
        name: item.name,
        isFolder: item.isSymbolicLink() ? await isFolder(join(folder, item.name)) : item.isDirectory(),
      })),
    )
    entries.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || byName.compare(a.name, b.name))
    return { entries }
  } catch (error) {
    return { entries: [], problem: isMissing(error) ? NO_SUCH_FOLDER : messageOf(error) }
  }
}

/** Validates a chosen path: a file to open must exist, and overwriting one needs confirmation. */
export async function checkChoice(purpose: Purpose, typed: string, replace: boolean): Promise<Choice> {
  const refuse = (reason: string, canReplace = false) => ({ reason, canReplace })
  if (!isWholePath(expand(typed))) return refuse(NOT_WHOLE)
  const path = resolve(expand(typed))
  const stats = await stat(path).catch(() => undefined)
  if (purpose === 'folder') {
    if (!stats?.isDirectory()) return refuse(NO_SUCH_FOLDER)
    const chosen = await withDiskCasing(path)
    return { path: chosen, folder: chosen }
  }
  const folder = dirname(path)
  if (stats?.isDirectory()) return refuse('This is a folder; choose a file.')
  if (purpose === 'open' && !stats) return refuse('There is no such file.')
  if (purpose === 'save') {
    if (!(await isFolder(folder))) return refuse(NO_SUCH_FOLDER)
    if (stats && !replace) return refuse(`“${basename(path)}” exists already. Replace it?`, true)
    // On Windows, "a:b" would write an alternate data stream of "a", and "CON" would write to a device.
    const nameRefusal = stats ? undefined : validateName(basename(path))
    if (nameRefusal) return refuse(nameRefusal)
  }
  return { path: await withDiskCasing(path), folder }
}

/** Creates one subfolder in `typedParent`, and returns its path or the reason why it can't be created. */
export async function createFolder(
  typedParent: string,
  name: string,
): Promise<{ path: string } | { reason: string }> {
  const parent = expand(typedParent)
  const reason = isWholePath(parent) ? validateName(name) : NOT_WHOLE
  if (reason) return { reason }
  const path = join(parent, name)
  try {
    await mkdir(path)
    return { path }
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return { reason: `“${name}” exists already.` }
    return { reason: isMissing(error) ? NO_SUCH_FOLDER : messageOf(error) }
  }
}

function expand(typed: string): string {
  const path = unquoted(typed)
  return /^~(?=$|[\\/])/.test(path) ? join(homedir(), path.slice(1)) : path
}

const isFolder = (path: string) =>
  stat(path).then(
    (stats) => stats.isDirectory(),
    () => false,
  )

const isFolderInTime = (path: string) =>
  Promise.race([isFolder(path), delay(MAX_START_MS, false, { ref: false })])

async function reachable(folder: string): Promise<string> {
  return (await isFolderInTime(folder)) ? folder : homedir()
}

/**
 * A lost network drive takes up to a minute to respond. A process of its own asks all drives at once, and keeps the few
 * threads free that all file operations of this one share.
 */
async function listDrives(onPart: (listing: Listing) => void): Promise<FileDialogEntry[]> {
  const drives: FileDialogEntry[] = []
  const addDrive = createLineSplitter((name) => {
    drives.push({ name, isFolder: true })
    drives.sort((a, b) => byName.compare(a.name, b.name))
    onPart({ entries: [...drives] })
  })
  const { outcome, exitCode, reason } = await runProcess(process.execPath, ['-e', LIST_DRIVES], {
    env: { UV_THREADPOOL_SIZE: '26' },
    timeoutMs: MAX_DRIVES_MS,
    onOutput: (text, stream) => stream === 'stdout' && addDrive(text),
  })
  if (outcome !== 'timed-out' && exitCode !== 0) throw new Error(`could not list the drives: ${reason}`)
  return drives
}
