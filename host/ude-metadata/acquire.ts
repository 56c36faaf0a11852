import { existsSync, renameSync } from 'node:fs'
import { mkdir, open, rm } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { withoutUrlSecrets } from '@tarn-forge/environment/source-url'
import { listFolder } from '@tarn-forge/metadata-index/list-folder'
import { retryIfLocked } from '../disk/retry-if-locked'
import { extractZip } from '../zip/extract-zip'
import { defaultUdeAssetsBaseDir, LOG_PREFIX, stagingFolderFor } from './assets-folder'
import { assertSufficientDiskSpace, freeBytesAt, UDE_METADATA_MIN_FREE_BYTES } from './disk-space'
import { realUdeDownload } from './download'
import { looksLikeModelFolder, packagesFolderOf, validateMetadataRootCandidate } from './layout'

export interface AcquireOptions {
  sourceUrl: string
  assetsBaseDir?: string
  /** The name of the installed folder; by default the last segment of the URL's path. */
  folderName?: string
  download?: (url: string, destination: string) => Promise<void>
  log?: (line: string) => void
  minFreeBytes?: number
  /** Returns the free bytes on a folder's drive. */
  statfs?: (dir: string) => Promise<number>
}

export interface AcquiredMetadata {
  root: string
  zipPath: string
  /** The number of files and folders in the archive. */
  entries: number
}

const DOWNLOADS = '_downloads'
const ZIP_SIGNATURE_BYTES = 4

/**
 * Downloads a metadata archive and installs it in the assets folder, completely or not at all. An older installation
 * of the same name survives every failure. The archive is always kept.
 */
export async function acquireUdeMetadata({
  sourceUrl,
  assetsBaseDir = defaultUdeAssetsBaseDir(),
  folderName = defaultFolderName(sourceUrl),
  download = realUdeDownload,
  log = console.log,
  minFreeBytes = UDE_METADATA_MIN_FREE_BYTES,
  statfs = freeBytesAt,
}: AcquireOptions): Promise<AcquiredMetadata> {
  const assets = resolve(assetsBaseDir)
  const name = safeFolderName(folderName)
  const folder = resolve(assets, name)
  if (dirname(folder) !== assets) throw new Error(`"${name}" is not a folder directly inside ${assets}`)

  const zipPath = join(assets, DOWNLOADS, `${name}.zip`)
  await mkdir(dirname(zipPath), { recursive: true })
  await assertSufficientDiskSpace(assets, minFreeBytes, statfs, log)
  log(`${LOG_PREFIX} downloading ${withoutUrlSecrets(sourceUrl)}`)
  await download(sourceUrl, zipPath)
  await assertLooksLikeZip(zipPath)

  const entries = await install(zipPath, folder, log)
  log(`${LOG_PREFIX} metadata ready at ${folder}`)
  return { root: packagesFolderOf(folder), zipPath, entries }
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

/** Returns the number of the archive's entries. */
async function install(zipPath: string, folder: string, log: (line: string) => void): Promise<number> {
  const staging = stagingFolderFor(folder)
  const previous = stagingFolderFor(`${folder}.previous`)
  // A folder that can't be removed must neither hide the real error nor fail a finished installation.
  const remove = (path: string) =>
    rm(path, { recursive: true, force: true, maxRetries: 3 }).catch((error: unknown) =>
      log(`${LOG_PREFIX} could not remove ${path}: ${messageOf(error)}`),
    )
  try {
    const entries = await extractZip(zipPath, staging)
    const content = await withoutWrapper(staging)
    const check = await validateMetadataRootCandidate(content)
    if (!check.ok) throw new Error(`extracted metadata failed validation: ${check.reason}`)
    replaceFolder(content, folder, previous)
    await remove(previous)
    return entries
  } finally {
    await remove(staging)
  }
}

/** Skips a single top folder, unless it is a package or holds packages. */
async function withoutWrapper(staging: string): Promise<string> {
  const [only, ...others] = await listFolder(staging)
  if (!only?.isDirectory() || others.length > 0) return staging
  const inner = join(staging, only.name)
  return looksLikeModelFolder(staging) || looksLikeModelFolder(inner) ? staging : inner
}

/** Synchronous, so that the application can't quit or read the folder between the two renames. */
function replaceFolder(source: string, target: string, backup: string): void {
  const move = (from: string, to: string) => retryIfLocked(() => renameSync(from, to))
  const isReplacing = existsSync(target)
  if (isReplacing) move(target, backup)
  try {
    move(source, target)
  } catch (error) {
    if (isReplacing) move(backup, target)
    throw error
  }
}
