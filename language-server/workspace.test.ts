import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { openWorkspaceDb } from './workspace'

test('attaching a corrupt database fails after retries, with the message that the host looks for', () => {
  const print = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  const dbPath = join(tempFolder({ 'index.db': 'no database at all'.repeat(100) }), 'index.db')
  expect(openWorkspaceDb(dbPath, '', 1)).toBeNull()
  expect(print.mock.calls.flat()).toEqual([
    `[xpp-ls] failed to attach to index DB ${dbPath} after 2 attempts: file is not a database\n`,
  ])
})
