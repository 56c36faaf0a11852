/*
 * Checks that a file which exists but isn't a database yields null and one reported message
 * instead of an exception.
 */
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { openWorkspaceDb } from './workspace'

test('attaching a corrupt database fails after retries', () => {
  const onFailed = vi.fn()
  const dbPath = join(tempFolder({ 'index.db': 'no database at all'.repeat(100) }), 'index.db')
  // With one retry, attempt 1 fails and waits, then attempt 2 exceeds the limit and reports.
  expect(openWorkspaceDb(dbPath, '', new Map(), onFailed, 1)).toBeNull()
  expect(onFailed.mock.calls.flat()).toEqual([
    `[xpp-ls] failed to attach to index DB ${dbPath} after 2 attempts: file is not a database`,
  ])
})
