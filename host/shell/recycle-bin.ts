import { execFile } from 'node:child_process'
import { cp, lstat, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, parse, resolve } from 'node:path'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** Moves a file or folder where the user can get it back from. */
export async function moveToRecycleBin(path: string): Promise<void> {
  const item = resolve(path)
  const isFolder = (await lstat(item)).isDirectory()
  if (process.platform === 'win32') await recycleOnWindows(item, isFolder)
  else if (process.platform === 'darwin')
    await run('osascript', [...MAC_SCRIPT.flatMap((line) => ['-e', line]), item])
  else await moveToTrash(item)
}

// The path travels in the environment, never in the command's text.
const WINDOWS_SCRIPT = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName Microsoft.VisualBasic
$fileSystem = [Microsoft.VisualBasic.FileIO.FileSystem]
if ($env:XPP_RECYCLE_KIND -eq 'folder') {
  $fileSystem::DeleteDirectory($env:XPP_RECYCLE_PATH, 'OnlyErrorDialogs', 'SendToRecycleBin')
} else {
  $fileSystem::DeleteFile($env:XPP_RECYCLE_PATH, 'OnlyErrorDialogs', 'SendToRecycleBin')
}`

async function recycleOnWindows(path: string, isFolder: boolean) {
  await run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_SCRIPT], {
    windowsHide: true,
    env: { ...process.env, XPP_RECYCLE_PATH: path, XPP_RECYCLE_KIND: isFolder ? 'folder' : 'file' },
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
    await rename(item, place).catch(async (error: NodeJS.ErrnoException) => {
      if (error.code !== 'EXDEV') throw error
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
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}
