import { existsSync, renameSync } from 'node:fs'
import { mkdir, open, readdir, rename } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isLocked, removePath } from '@tarn-forge/common/remove-path'
import { withoutUrlSecrets } from '@tarn-forge/environment/source-url'
import type { ChangeFiles } from '../disk/change-files'
import { retryIfLocked, retryRename } from '../disk/retry-if-locked'
import { withoutWatches } from '../disk/watch-tree'
import { extractZip } from '../zip/extract-zip'
import { defaultUdeAssetsBaseDir, LOG_PREFIX, previousFolderFor, stagingFolderFor } from './assets-folder'
import { assertSufficientDiskSpace, freeBytesAt, UDE_METADATA_MIN_FREE_BYTES } from './disk-space'
import { downloadToFile } from './download'
import { findOwnFiles, recordInstalledFiles } from './installed-files'
import {
  findPackagesFolder,
  PACKAGES_FOLDER,
  packagesFolderOf,
  validateMetadataRootCandidate,
} from './layout'

type Log = (line: string) => void

export interface AcquireOptions {
  sourceUrl: string
  changeFiles: ChangeFiles
  /**
   * Asks whether to replace an older installation in which the developer has added or changed these files. It stays
   * on the disk under another name.
   */
  confirmReplacing(folder: string, ownFiles: string[]): Promise<boolean>
  /** Returns whether the folder belongs to another environment. A number is then added to its name. */
  isTaken?(folder: string): Promise<boolean>
  /** Ends the download and whatever follows it, up to the installation itself. */
  signal?: AbortSignal
  assetsBaseDir?: string
  /** The name of the installed folder; by default the last segment of the URL's path. */
  folderName?: string
  download?: (url: string, destination: string, signal?: AbortSignal) => Promise<void>
  log?: Log
  minFreeBytes?: number
  /** Returns the free bytes on a folder's drive. */
  statfs?: (dir: string) => Promise<number>
}

export interface AcquiredMetadata {
  root: string
  zipPath: string
  /** The number of files and folders in the archive. */
  entries: number
  /** Where the older installation is now, unless it was certain to hold nothing of the developer's own. */
  keptFolder?: string
}

interface Unpacked {
  sourceUrl: string
  /** The temporary folder that `content` is in. */
  staging: string
  content: string
  entries: number
}

const DOWNLOADS = '_downloads'
const ZIP_SIGNATURE_BYTES = 4

/** Complete metadata that a lock kept from its place, by that place. The next attempt uses it. */
const waiting = new Map<string, Unpacked>()

/**
 * Downloads a metadata archive and installs it in the assets folder, completely or not at all. An older installation
 * of the same name survives every failure and a cancel. A complete archive is always kept.
 */
export async function acquireUdeMetadata({
  sourceUrl,
  changeFiles,
  confirmReplacing,
  isTaken = async () => false,
  signal,
  assetsBaseDir = defaultUdeAssetsBaseDir(),
  folderName = defaultFolderName(sourceUrl),
  download = downloadToFile,
  log = console.log,
  minFreeBytes = UDE_METADATA_MIN_FREE_BYTES,
  statfs = freeBytesAt,
}: AcquireOptions): Promise<AcquiredMetadata> {
  const assets = resolve(assetsBaseDir)
  const wantedName = safeFolderName(folderName)
  if (dirname(resolve(assets, wantedName)) !== assets)
    throw new Error(`"${wantedName}" is not a folder directly inside ${assets}`)
  let name = wantedName
  for (let number = 2; await isTaken(join(assets, name)); number++) name = `${wantedName}-${number}`
  const folder = join(assets, name)

  const zipPath = join(assets, DOWNLOADS, `${name}.zip`)
  await mkdir(dirname(zipPath), { recursive: true })
  const ownFiles = await findOwnFiles(folder)
  if (ownFiles?.length && !(await confirmReplacing(folder, ownFiles)))
    throw new Error(`canceled; ${folder} was left as it is`)

  signal?.throwIfAborted()
  const unpacked = (await takeWaiting(folder, sourceUrl, log)) ?? (await downloadAndUnpack())
  const keptFolder = await install(unpacked, folder, changeFiles, log, signal)
  log(`${LOG_PREFIX} metadata ready at ${folder}`)
  return { root: packagesFolderOf(folder), zipPath, entries: unpacked.entries, keptFolder }

  async function downloadAndUnpack(): Promise<Unpacked> {
    await assertSufficientDiskSpace(assets, minFreeBytes, statfs, log)
    log(`${LOG_PREFIX} downloading ${withoutUrlSecrets(sourceUrl)}`)
    const partPath = `${zipPath}.part`
    try {
      await download(sourceUrl, partPath, signal)
      signal?.throwIfAborted()
    } catch (error) {
      await remove(partPath, log)
      signal?.throwIfAborted()
      throw error
    }
    await retryRename(partPath, () => rename(partPath, zipPath), { isNew: true })
    await assertLooksLikeZip(zipPath)
    const staging = stagingFolderFor(folder)
    try {
      return { sourceUrl, staging, ...(await unpack(zipPath, staging, log, signal)) }
    } catch (error) {
      await remove(staging, log)
      throw error
    }
  }
}

function defaultFolderName(sourceUrl: string): string {
  const segment = new URL(sourceUrl).pathname.split('/').findLast(Boolean) ?? ''
  return segment.replace(/\.zip$/i, '').replace(/[^A-Za-z0-9._-]+/g, '_')
}

/** The installation replaces the folder of this name, so it must not be ".", ".." or the folder of the archives. */
function safeFolderName(name: string): string {
  const trimmed = name.replace(/\.+$/, '')
  return trimmed === '' || trimmed.toLowerCase() === DOWNLOADS ? 'ude-metadata' : trimmed
}

async function assertLooksLikeZip(path: string): Promise<void> {
  const file = await open(path)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(ZIP_SIGNATURE_BYTES)).finally(() => file.close())
  if (bytesRead < ZIP_SIGNATURE_BYTES)
    throw new Error(`downloaded file is too small to be a zip (${bytesRead} bytes)`)
  if (buffer.toString('latin1', 0, 2) !== 'PK')
    throw new Error('downloaded file is not a zip (missing PK header) — wrong URL or an error page')
}

/** Returns what an earlier attempt unpacked from the same URL, and removes all else that earlier attempts left. */
async function takeWaiting(folder: string, sourceUrl: string, log: Log): Promise<Unpacked | undefined> {
  const found = waiting.get(folder)
  waiting.delete(folder)
  const unpacked = found?.sourceUrl === sourceUrl && existsSync(found.content) ? found : undefined
  const prefix = `${basename(folder)}.staging-`
  for (const name of await readdir(dirname(folder))) {
    const path = join(dirname(folder), name)
    if (name.startsWith(prefix) && path !== unpacked?.staging) await remove(path, log)
  }
  return unpacked
}

async function unpack(zipPath: string, staging: string, log: Log, signal?: AbortSignal) {
  const entries = await extractZip(zipPath, staging, signal)
  const packages = await findPackagesFolder(staging)
  const check = await validateMetadataRootCandidate(packages ?? staging)
  const problem = check.ok ? 'no folder holds packages' : check.reason
  if (!packages || !check.ok) throw new Error(`extracted metadata failed validation: ${problem}`)
  const content = await withoutWrapper(staging, packages)
  await recordInstalledFiles(content).catch((error: unknown) =>
    log(`${LOG_PREFIX} could not record the installed files: ${messageOf(error)}`),
  )
  return { content, entries }
}

/** Returns where the older installation is, if it is kept. */
async function install(
  unpacked: Unpacked,
  folder: string,
  changeFiles: ChangeFiles,
  log: Log,
  signal?: AbortSignal,
) {
  const previous = previousFolderFor(folder)
  try {
    await withoutWatches(folder, () =>
      retryRename(unpacked.content, () =>
        changeFiles(() => {
          signal?.throwIfAborted()
          replaceFolder(unpacked.content, folder, previous)
        }),
      ),
    )
  } catch (error) {
    if (!isLocked(error)) {
      await remove(unpacked.staging, log)
      throw error
    }
    waiting.set(folder, unpacked)
    const advice = 'Close it and acquire the metadata again; it need not be downloaded again'
    throw new Error(`another program has a file or folder in ${folder} open. ${advice}`, { cause: error })
  }
  await remove(unpacked.staging, log)
  if (!existsSync(previous)) return undefined
  // Checked only now, when no save can reach the old folder any more.
  const ownFiles = await findOwnFiles(previous)
  if (ownFiles?.length === 0) {
    await remove(previous, log)
    return undefined
  }
  log(`${LOG_PREFIX} the older installation is kept at ${previous}`)
  return previous
}

/** A folder that can't be removed must neither hide the real error nor fail a finished installation. */
async function remove(path: string, log: Log) {
  await removePath(path).catch((error: unknown) =>
    log(`${LOG_PREFIX} could not remove ${path}: ${messageOf(error)}`),
  )
}

/**
 * Returns the folder to install: the one that holds the folder of packages, or the archive itself if its packages are at
 * the top. Archives name the folder of packages as they like, but it is later found only by its usual name.
 */
async function withoutWrapper(staging: string, packages: string): Promise<string> {
  if (packages === staging) return staging
  const content = dirname(packages)
  const usual = join(content, PACKAGES_FOLDER)
  if (packages !== usual) await retryRename(packages, () => rename(packages, usual))
  return content
}

/** Synchronous, so that the application can't quit or read the folder between the two renames. */
function replaceFolder(source: string, target: string, backup: string): void {
  const isReplacing = existsSync(target)
  if (isReplacing) renameSync(target, backup)
  try {
    renameSync(source, target)
  } catch (error) {
    if (isReplacing) retryIfLocked(() => renameSync(backup, target))
    throw error
  }
}
