/*
 * Runs the store of unsaved texts against a temporary folder, with plain strings as pages. A text
 * goes in through `keep` or `edit`, loses its page through `release`, and comes back from `adopt`.
 * A second store on the same folder plays the next run of the host, which knows only what the
 * files say. As writes are queued in the background, a test awaits `settled` before it looks at
 * the folder or starts such a run.
 */
import { mkdirSync, readdirSync, unlinkSync } from 'node:fs'
import { join } from 'node:path'
import { holdOpen } from '@tarn-forge/testing/hold-open'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { createUnsavedTexts } from './unsaved-texts'

const [foo, bar] = ['foo', 'bar'].map((name) => ({ uri: `file:///${name}`, text: name, diskHash: '1-2' }))

test('the next page gets what a lost page had not saved, and so does the next run', async () => {
  const folder = tempFolder()
  const texts = createUnsavedTexts<string>(folder)
  texts.keep('lost', { ...foo!, text: 'fool' })
  const edits = [
    { offset: 3, length: 1, text: '' },
    { offset: 0, length: 0, text: 'a ' },
    { offset: 0, length: 2, text: '' },
  ]
  // Each offset counts in the result of the edit before: "fool" becomes "foo", then "a foo", then
  // "foo" again, which is why the adopted text can equal `foo`.
  texts.edit('lost', { uri: foo!.uri, edits, diskHash: '1-2' })
  texts.keep('lost', bar!)
  texts.drop('lost', bar!.uri)
  texts.keep('open', bar!)
  // Both pages are still alive here, so there is no text to hand over.
  expect(await texts.adopt('new')).toEqual([])

  texts.release('lost')
  expect(await texts.adopt('new')).toEqual([foo])
  expect(await texts.adopt('another')).toEqual([])
  await texts.settled()
  // One file is from "new" and one from "open". Neither page was released, but a new run treats
  // every file it finds as a text without a page.
  expect(await createUnsavedTexts(folder).adopt('next run')).toHaveLength(2)
})

test('a dropped text does not come back when another program keeps its file from being removed', async () => {
  const folder = tempFolder()
  const texts = createUnsavedTexts<string>(folder)
  texts.keep('page', foo!)
  // The file must exist before it can be held open.
  await texts.settled()
  holdOpen(/unsaved-.*json$/)
  texts.drop('page', foo!.uri)
  await texts.settled()
  expect(await createUnsavedTexts(folder).adopt('next run')).toEqual([])
})

test('the text of a renamed element returns under the new name, whatever its page still sends', async () => {
  const folder = tempFolder()
  const texts = createUnsavedTexts<string>(folder)
  const element = { oldName: 'foo', newName: 'new', oldHash: '1-2', newHash: '3-4' }
  texts.keep('page', foo!)
  texts.keep('page', bar!)
  texts.followRename({ from: '/foo', to: '/new', element }, async (text, from, to) => text.replace(from, to))
  // The entry already has its new key. The store remembers the former one and ignores this edit,
  // instead of throwing because the text is unknown.
  texts.edit('page', { uri: foo!.uri, edits: [{ offset: 0, length: 0, text: 'late' }] })
  texts.drop('page', foo!.uri)
  await texts.settled()
  const left = await createUnsavedTexts(folder).adopt('next run')
  expect(left).toHaveLength(2)
  expect(left).toContainEqual({ uri: 'file:///new', text: 'new', diskHash: '3-4' })
})

test('nothing is left of a page whose user agreed to lose the edits', async () => {
  const folder = tempFolder()
  const texts = createUnsavedTexts<string>(folder)
  texts.keep('page', foo!)
  texts.discard('page')
  texts.keep('page', bar!) // a late message
  texts.release('page')
  await texts.settled()
  expect(readdirSync(folder)).toEqual([])

  // After a reload it is a new page.
  texts.keep('page', bar!)
  await texts.settled()
  expect(readdirSync(folder)).toHaveLength(1)
})

test('different texts of two pages for one document all come back, at every start', async () => {
  const folder = tempFolder()
  const uri = 'untitled:Untitled-1'
  const first = createUnsavedTexts<string>(folder)
  // The random names make four pages. One page would replace its own text each time, as the key is
  // the same.
  for (const text of ['one', 'two', 'two', 'three']) first.keep(`page ${Math.random()}`, { uri, text })
  await first.settled()

  for (const _ of [1, 2]) {
    const texts = createUnsavedTexts<string>(folder)
    const restored = await texts.adopt('page')
    // The second "two" equals a text that was already adopted, so it is removed with its file.
    // Sorting is needed because texts kept within the same millisecond have no fixed order.
    expect(restored.map(({ text }) => text).sort()).toEqual(['one', 'three', 'two'])
    const copies = [`${uri}%20%282%29`, `${uri}%20%283%29`]
    expect(restored.map((text) => text.uri).sort()).toEqual([uri, ...copies])
    // `adopt` assigns the copies' URIs only in memory. Keeping the texts writes them to the same
    // files, so the second round finds three distinct URIs and makes no further copies.
    for (const text of restored) texts.keep('page', text)
    await texts.settled()
    expect(readdirSync(folder)).toHaveLength(3)
  }
})

test('the next page gets the latest text although the disk is full, which is reported once', async () => {
  const folder = tempFolder()
  const errors: unknown[] = []
  const texts = createUnsavedTexts<string>(folder, (error) => errors.push(error))
  texts.keep('lost', foo!)
  await texts.settled()
  const [name = ''] = readdirSync(folder)
  // Like a full disk, this prevents the write.
  unlinkSync(join(folder, name))
  mkdirSync(join(folder, name))
  for (const text of ['fool', 'fools']) texts.keep('lost', { ...foo!, text })
  await texts.settled()
  // This write fails too, but no write has succeeded since the first error, so the callback isn't
  // called again. `adopt` prefers the text in memory to the file.
  texts.keep('lost', { ...foo!, text: 'latest' })
  texts.release('lost')
  expect(await texts.adopt('new')).toEqual([{ ...foo!, text: 'latest' }])
  expect(errors).toHaveLength(1)
})
