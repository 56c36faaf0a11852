/*
 * Drives the retries with operations that fail a set number of times and then return their call
 * count. The platform is passed in, so the Windows behaviour is tested on every system.
 */
import { tmpdir } from 'node:os'
import { expect, test, vi } from 'vitest'
import { retryIfLocked, retryRename, retrySave } from './retry-if-locked'

/** Returns an operation that throws `code` for its first `times` calls, and then returns the number of calls. */
function failing(code: string, times: number) {
  let calls = 0
  return () => {
    if (++calls <= times) throw Object.assign(new Error(code), { code })
    return calls
  }
}

// Two failures fit within the five attempts, and 100 don't. The last two rows fail at the first
// error.
test.each([
  ['win32', 'EBUSY', 2, 3],
  ['win32', 'EPERM', 100, 'EPERM'],
  ['win32', 'ENOENT', 1, 'ENOENT'],
  ['linux', 'EPERM', 1, 'EPERM'],
] as const)('on %s, after %s %i times: %s', (platform, code, times, outcome) => {
  const run = () => retryIfLocked(failing(code, times), { platform })
  if (typeof outcome === 'number') expect(run()).toBe(outcome)
  else expect(run).toThrow(outcome)
})

test('a locked folder is retried without blocking the thread, up to a time limit', async () => {
  expect(await retryRename(tmpdir(), failing('EPERM', 2), { platform: 'win32' })).toBe(3)
  // The deadline is 0 + 10,000. At 9999 another attempt is made; at 10,000 the second error is
  // thrown, although a third call would succeed.
  vi.spyOn(performance, 'now').mockReturnValueOnce(0).mockReturnValueOnce(9999).mockReturnValueOnce(10_000)
  await expect(retryRename(tmpdir(), failing('EPERM', 2), { platform: 'win32' })).rejects.toThrow('EPERM')
})

test('a save outlasts a scan of half a second', async () => {
  // With 200 ms between attempts, the fourth one succeeds after about 600 ms, within the limit of
  // 2000 ms.
  const end = performance.now() + 500
  const save = async () => {
    if (performance.now() < end) throw Object.assign(new Error('locked'), { code: 'EBUSY' })
    return 'saved'
  }
  expect(await retrySave(save, 'win32')).toBe('saved')
  await expect(retrySave(failing('EBUSY', 1) as never, 'linux')).rejects.toThrow('EBUSY')
})
