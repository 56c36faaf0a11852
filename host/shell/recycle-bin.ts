import { execFile } from 'node:child_process'
import { cp, lstat, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, parse, resolve } from 'node:path'
import { promisify } from 'node:util'
import { errorCode } from '@tarn-forge/common/error-code'

const run = promisify(execFile)

/** Moves a file or folder where the user can get it back from. */
export async function moveToRecycleBin(path: string, platform = process.platform): Promise<void> {
  const item = resolve(path)
  const isLink = (await lstat(item)).isSymbolicLink()
  if (platform === 'win32') {
    // Windows would take a linked folder for the folder itself.
    if (isLink) throw new Error('it takes no links')
    await recycleOnWindows(item)
  } else if (platform === 'darwin')
    await run('osascript', [...MAC_SCRIPT.flatMap((line) => ['-e', line]), item])
  else await moveToTrash(item)
}

// The path travels in the environment, never in the command's text. No cmdlet is called: below PowerShell 7, Windows
// PowerShell finds the modules of that one and can't load them. Where a drive has no recycle bin, Windows would delete
// without a question.
const WINDOWS_SCRIPT = String.raw`
try {
  $path = $env:XPP_RECYCLE_PATH
  $root = [IO.Path]::GetPathRoot($path)
  if ($root.StartsWith('\\') -or ([IO.DriveInfo]$root).DriveType -ne 'Fixed') { throw 'this drive has none' }
  [void][Reflection.Assembly]::LoadWithPartialName('Microsoft.VisualBasic')
  $fileSystem = [Microsoft.VisualBasic.FileIO.FileSystem]
  if ([IO.Directory]::Exists($path)) {
    $fileSystem::DeleteDirectory($path, 'OnlyErrorDialogs', 'SendToRecycleBin')
  } else {
    $fileSystem::DeleteFile($path, 'OnlyErrorDialogs', 'SendToRecycleBin')
  }
} catch {
  [Console]::OutputEncoding = [Text.UTF8Encoding]::new($false)
  [Console]::Error.Write($_.Exception.GetBaseException().Message)
  exit 1
}`

async function recycleOnWindows(path: string) {
  await run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_SCRIPT], {
    windowsHide: true,
    env: { ...process.env, XPP_RECYCLE_PATH: path },
  }).catch((error: Error & { stderr?: string }) => {
    // Its own message holds the whole script.
    throw new Error(error.stderr?.trim() || 'Windows PowerShell is not there', { cause: error })
  })
}

const MAC_SCRIPT = [
  'on run arguments',
  'set target to POSIX file (item 1 of arguments) as alias',
  'tell application "Finder" to delete target',
  'end run',
]

/** The trash can that Linux desktops share: the item in one folder, where it came from in another. */
async function moveToTrash(item: string) {
  const trash = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'Trash')
  const files = join(trash, 'files')
  const notes = join(trash, 'info')
  await Promise.all([files, notes].map((folder) => mkdir(folder, { recursive: true, mode: 0o700 })))

  const name = await claimName(notes, item)
  const place = join(files, name)
  try {
    await rename(item, place).catch(async (error: unknown) => {
      if (errorCode(error) !== 'EXDEV') throw error
      await cp(item, place, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true })
      await rm(item, { recursive: true })
    })
  } catch (error) {
    await rm(join(notes, `${name}.trashinfo`))
    throw error
  }
}

/** Writes the note about the item; its name is free in the trash can from then on. */
async function claimName(notes: string, item: string): Promise<string> {
  const { name, ext } = parse(item)
  const now = new Date()
  const localTime = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19)
  const path = item.split('/').map(encodeURIComponent).join('/')
  const note = `[Trash Info]\nPath=${path}\nDeletionDate=${localTime}\n`
  for (let count = 1; ; count++) {
    const candidate = count === 1 ? name + ext : `${name}.${count}${ext}`
    try {
      await writeFile(join(notes, `${candidate}.trashinfo`), note, { flag: 'wx' })
      return candidate
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error
    }
  }
}
