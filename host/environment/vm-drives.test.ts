/*
 * Checks the order and the single query of the drive search, with a fake drive list in place of
 * PowerShell.
 */
import { expect, test, vi } from 'vitest'
import { createVmDrives } from './vm-drives'

test('only fixed drives are searched, the usual ones first, and Windows is asked once', async () => {
  const listFixed = vi.fn(async () => 'C:\r\nD:\r\nK:\r\n')
  const drives = createVmDrives(listFixed, { SystemDrive: 'C:' }, 'win32')
  expect(drives.known()).toEqual(['C:'])
  // Overlapping calls share one promise, so both report the new drives.
  expect(await Promise.all([drives.findFixed(), drives.findFixed()])).toEqual([true, true])
  expect(drives.known()).toEqual(['C:', 'K:', 'D:'])
  expect(listFixed).toHaveBeenCalledOnce()
})
