import { closeSync, fsyncSync, openSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'

const RENAME_TRIES = 5
const RENAME_PAUSE_MS = 20

/** Writes beside the file and renames, so that a crash or a full disk leaves the old text whole. */
export function replaceFileSync(path: string, text: string): void {
  const temporary = `${path}.tmp`
  try {
    const file = openSync(temporary, 'w', statSync(path, { throwIfNoEntry: false })?.mode)
    try {
      writeFileSync(file, text)
      fsyncSync(file)
    } finally {
      closeSync(file)
    }
    renamePatiently(temporary, path)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/** On Windows a virus scanner or indexer may hold the old file for a moment; nobody can rename over it then. */
function renamePatiently(from: string, to: string) {
  for (let tries = 1; ; tries++) {
    try {
      return renameSync(from, to)
    } catch (error) {
      if (process.platform !== 'win32' || tries === RENAME_TRIES) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, RENAME_PAUSE_MS)
    }
  }
}
