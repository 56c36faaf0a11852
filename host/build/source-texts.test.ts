/*
 * Checks what `keepSourceTexts` returns for a file that was replaced through `replaceFileSync`,
 * one left alone, one written directly and one that doesn't exist.
 */
import { symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { replaceFileSync } from '../disk/replace-file'
import { keepSourceTexts } from './source-texts'

test('returns the texts from before, except those that another program has changed', async () => {
  const root = tempFolder({ 'Model/Saved.xml': 'old', 'Model/Same.xml': 'same', 'Model/Pulled.xml': 'old' })
  // The files are replaced under `Model` but read under `Linked`, so both paths must lead to the
  // same kept text.
  symlinkSync(join(root, 'Model'), join(root, 'Linked'), 'junction')
  const past = Date.now() / 1000 - 60
  for (const name of ['Saved', 'Same', 'Pulled']) utimesSync(join(root, `Model/${name}.xml`), past, past)
  const sources = keepSourceTexts()
  // The second replacement must not overwrite the kept `old` with `new`.
  for (const text of ['new', 'newer']) replaceFileSync(join(root, 'Model/Saved.xml'), text)
  writeFileSync(join(root, 'Model/Pulled.xml'), 'new')
  // This is 60 seconds ahead of now, hence later than the start.
  utimesSync(join(root, 'Model/Pulled.xml'), past + 120, past + 120)
  sources.release()
  const read = (name: string) => sources.read(join(root, `Linked/${name}.xml`))
  expect(await Promise.all(['Saved', 'Same', 'Pulled', 'Gone'].map(read))).toEqual([
    'old',
    'same',
    null,
    null,
  ])
})
