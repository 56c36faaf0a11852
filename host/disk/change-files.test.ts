/*
 * Logs the start and end of each step to show in which order one lock runs overlapping changes.
 */
import { setImmediate as turn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { createFileChangeLock } from './change-files'

test('changes run one after another, nested ones within theirs, and late background work on its own', async () => {
  const changeFiles = createFileChangeLock()
  const steps: string[] = []
  const step = async (name: string) => {
    steps.push(`${name} starts`)
    // Gives other work a chance to run between the two entries, so a missing lock would show as
    // interleaved steps.
    await turn()
    steps.push(`${name} ends`)
  }
  let background: Promise<unknown> | undefined
  const rename = changeFiles(async () => {
    await changeFiles(() => step('nested'))
    // Starts inside the rename but asks for the lock after the rename has ended, when `save` is
    // already queued.
    background = turn().then(() => changeFiles(() => step('background')))
    steps.push('rename ends')
  })
  const save = changeFiles(() => step('save'))
  await Promise.all([rename, save])
  await background
  expect(steps).toEqual([
    'nested starts',
    'nested ends',
    'rename ends',
    'save starts',
    'save ends',
    'background starts',
    'background ends',
  ])
})
