import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { createDeletedSources } from './deleted-sources'

test('a file that is missing for a moment is not replaced', async () => {
  const folder = tempFolder()
  const path = join(folder, 'deleted-sources.json')
  const [first, second] = [join(folder, 'A.xml'), join(folder, 'B.xml')]
  const sources = createDeletedSources(path)
  await sources.listSince(0, folder)
  writeFileSync(path, JSON.stringify({ [first]: 1 }))
  await sources.note([second], 2)
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({ [first]: 1, [second]: 2 })
})
