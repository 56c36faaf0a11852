import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { onTestFinished, vi } from 'vitest'

/**
 * Makes the test run as on Windows while another program has the files with matching paths open, so that they can't be
 * deleted. The program closes them after that number of attempts, or when the returned function is called.
 */
export function holdOpen(paths: RegExp, attempts = Number.POSITIVE_INFINITY): () => void {
  const { unlinkSync } = fs
  const { unlink } = fs.promises
  const checkOpen = (path: fs.PathLike) => {
    if (!paths.test(String(path)) || attempts-- <= 0) return
    throw Object.assign(new Error(`EBUSY: resource busy or locked, unlink '${path}'`), { code: 'EBUSY' })
  }
  const spies = [
    vi.spyOn(process, 'platform', 'get').mockReturnValue('win32'),
    vi.spyOn(fs, 'unlinkSync').mockImplementation((path) => {
      checkOpen(path)
      unlinkSync(path)
    }),
    vi.spyOn(fs.promises, 'unlink').mockImplementation(async (path) => {
      checkOpen(path)
      await unlink(path)
    }),
  ]
  syncBuiltinESMExports()
  const release = () => {
    for (const spy of spies) spy.mockRestore()
    syncBuiltinESMExports()
  }
  onTestFinished(release)
  return release
}
