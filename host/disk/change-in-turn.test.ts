/*
 * Simulates a file that another program holds open, and checks by a shared log what runs between
 * two attempts.
 */
import { expect, test } from 'vitest'
import { createFileChangeLock } from './change-files'
import { changeInTurn } from './change-in-turn'

test('while another program has a file open, other saves run, but no later change of the same path', async () => {
  const changeFiles = createFileChangeLock()
  const log: string[] = []
  let isOpen = true
  const rename = async () => {
    log.push('rename')
    // The entry is logged before the failure, so every attempt shows up: one that fails and one
    // that succeeds give "rename" twice.
    if (isOpen) throw Object.assign(new Error('the file is open'), { code: 'EBUSY' })
  }
  const first = changeInTurn('Car.rnrproj', changeFiles, rename, 'win32')
  const second = changeInTurn('Car.rnrproj', changeFiles, async () => void log.push('second change'), 'win32')
  // Waits for the first failed attempt.
  await expect.poll(() => log).toEqual(['rename'])
  await changeFiles(() => void log.push('other save'))
  isOpen = false
  await Promise.all([first, second])
  expect(log).toEqual(['rename', 'other save', 'rename', 'second change'])
})
