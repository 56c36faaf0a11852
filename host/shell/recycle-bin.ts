import { cp, lstat, mkdir, realpath, rename, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, join, parse, resolve } from 'node:path'
import { errorCode } from '@tarn-forge/common/error-code'
import { removePath } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { type ProcessResult, runPowerShell, runProcess } from '@tarn-forge/process-runner'
import { deletePermanently } from '../disk/delete-permanently'
import { withoutWatches } from '../disk/watch-tree'

/** Enough for a cold start of PowerShell and, in a folder, for 100,000s of files. */
const FILE_TIMEOUT_MS = 30_000
const FOLDER_TIMEOUT_MS = 60_000

/** Moves a file or folder to the system's recycle bin. */
export async function moveToRecycleBin(
  path: string,
  platform = process.platform,
  timeoutMs?: number,
): Promise<void> {
  const item = resolve(path)
  const stats = await lstat(item)
  const isLink = stats.isSymbolicLink()
  if (platform === 'win32') {
    // Windows would delete the link's target folder instead of the link.
    if (isLink) throw new Error('it takes no links')
    if (!stats.isDirectory()) await recycleOnWindows(item, timeoutMs ?? FILE_TIMEOUT_MS)
    else await withoutWatches(item, () => recycleOnWindows(item, timeoutMs ?? FOLDER_TIMEOUT_MS))
  } else if (platform === 'darwin')
    assertSuccess(await runProcess('osascript', [...MAC_SCRIPT.flatMap((line) => ['-e', line]), item]))
  else await moveToTrash(item)
}

// The paths are passed in environment variables to avoid injection. Windows silently deletes for good what the recycle
// bin doesn't take, so the script rejects that: drives without one, a bin that is switched off, and items above its size.
// A drive made by `subst` has no volume, and so no bin. In a linked folder, the drive of its target counts as well.
const WINDOWS_SCRIPT = String.raw`
try {
  $path = $env:XPP_RECYCLE_PATH
  $size = 0
  try {
    if ([IO.Directory]::Exists($path)) {
      foreach ($file in ([IO.DirectoryInfo]$path).EnumerateFiles('*', 'AllDirectories')) { $size += $file.Length }
    } else { $size = ([IO.FileInfo]$path).Length }
  } catch {}
  $explorer = 'HKCU:\Software\Microsoft\Windows\CurrentVersion'
  $policy = Get-ItemProperty ($explorer + '\Policies\Explorer') -ErrorAction SilentlyContinue
  if ($policy.NoRecycleFiles -eq 1) { throw 'it is switched off' }
  foreach ($place in $path, $env:XPP_RECYCLE_REAL_PATH) {
    $root = [IO.Path]::GetPathRoot($place)
    if ($root.StartsWith('\\') -or ([IO.DriveInfo]$root).DriveType -ne 'Fixed') { throw 'this drive has none' }
    $volume = [regex]::Match([string](& ([Environment]::SystemDirectory + '\mountvol.exe') $root /L), '\{.+\}').Value
    if (!$volume) { throw 'this drive has none' }
    $bin = Get-ItemProperty ($explorer + '\Explorer\BitBucket\Volume\' + $volume) -ErrorAction SilentlyContinue
    if ($bin.NukeOnDelete -eq 1) { throw 'it is switched off' }
    if ($bin.MaxCapacity -and $size -gt $bin.MaxCapacity * 1MB) { throw 'it is too small for this' }
  }
  [void][Reflection.Assembly]::LoadWithPartialName('Microsoft.VisualBasic')
  $fileSystem = [Microsoft.VisualBasic.FileIO.FileSystem]
  if ([IO.Directory]::Exists($path)) {
    $fileSystem::DeleteDirectory($path, 'OnlyErrorDialogs', 'SendToRecycleBin')
  } else {
    $fileSystem::DeleteFile($path, 'OnlyErrorDialogs', 'SendToRecycleBin')
  }
} catch {
  [Console]::Error.Write($_.Exception.GetBaseException().Message)
  exit 1
}`

/** If the item is in use, Windows may ask about it in a dialog that nobody sees. Ending PowerShell declines. */
async function recycleOnWindows(path: string, timeoutMs: number) {
  // The links of some RAM disks can't be resolved.
  const realPath = await realpath(path).catch(() => path)
  const env = { XPP_RECYCLE_PATH: path, XPP_RECYCLE_REAL_PATH: realPath }
  const result = await runPowerShell(WINDOWS_SCRIPT, { env, timeoutMs })
  if (result.outcome === 'timed-out')
    throw new Error(`${basename(path)}, or something in it, seems to be open in another program`)
  assertSuccess(result)
}

function assertSuccess({ exitCode, stderr, reason }: ProcessResult) {
  if (exitCode !== 0) throw new Error(stderr.trim() || reason)
}

const MAC_SCRIPT = [
  'on run arguments',
  'set target to POSIX file (item 1 of arguments) as alias',
  'tell application "Finder" to delete target',
  'end run',
]

/** Implements the freedesktop.org trash: the item goes into "files", and a record of its origin into "info". */
async function moveToTrash(item: string) {
  const trash = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'Trash')
  const files = join(trash, 'files')
  const infoFolder = join(trash, 'info')
  await Promise.all([files, infoFolder].map((folder) => mkdir(folder, { recursive: true, mode: 0o700 })))

  const name = await reserveName(infoFolder, item)
  const destination = join(files, name)
  try {
    await rename(item, destination).catch(async (error: unknown) => {
      if (errorCode(error) !== 'EXDEV') throw error
      await cp(item, destination, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true })
      await deletePermanently(item)
    })
  } catch (error) {
    await removePath(join(infoFolder, `${name}.trashinfo`)).catch(reportUnexpected)
    throw error
  }
}

/** Creates the item's .trashinfo file under an unused name, which reserves that name, and returns the name. */
async function reserveName(infoFolder: string, item: string): Promise<string> {
  const { name, ext } = parse(item)
  const now = new Date()
  const localTime = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19)
  const path = item.split('/').map(encodeURIComponent).join('/')
  const info = `[Trash Info]\nPath=${path}\nDeletionDate=${localTime}\n`
  for (let count = 1; ; count++) {
    const candidate = count === 1 ? name + ext : `${name}.${count}${ext}`
    try {
      await writeFile(join(infoFolder, `${candidate}.trashinfo`), info, { flag: 'wx' })
      return candidate
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error
    }
  }
}
