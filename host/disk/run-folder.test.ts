/*
 * Checks which leftovers the creation of a run folder removes, judged by prefix and process id.
 */
import { readdirSync } from 'node:fs'
import { basename } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { createRunFolder } from './run-folder'

test('a new run folder replaces only those of crashed runs', async () => {
  // The parent process is running, so its folder stays; `run-old` yields NaN as its id, which
  // counts as not running.
  const kept = [`run-${process.ppid}-x`, 'other-999999999-x']
  const names = [...kept, 'run-999999999-x', 'run-old']
  const base = tempFolder(Object.fromEntries(names.map((name) => [`${name}/a.zip`, ''])))
  const folder = await createRunFolder('run-', base)
  expect(readdirSync(base).sort()).toEqual([basename(folder), ...kept].sort())
})
