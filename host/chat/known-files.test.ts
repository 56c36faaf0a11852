/*
 * Checks how `createKnownFiles` judges, from the reads noted so far, whether a write or an earlier
 * result still rests on the file's present text.
 */
import { expect, test } from 'vitest'
import { createKnownFiles } from './known-files'

test('a result that was cut makes only the methods in it known', () => {
  const files = createKnownFiles()
  const edited = '<Name>drive</Name> <Name>park</Name>'
  const methods = (...names: string[]) => ({ methods: names.map((name) => ({ name })) })
  files.noteRead('Car.xml', 'old', JSON.stringify(methods('drive', 'park')), {})
  files.noteRead('Car.xml', edited, JSON.stringify({ ...methods('drive'), cut: 'park was left out' }), {})
  const gapOf = (name: string) => files.findGap('Car.xml', edited, methods(name))
  // "Drive" is compared in lower case, and "aNewOne" replaces nothing stored. "park" is known only
  // from the old text, hence "changed" rather than "unread".
  expect(['Drive', 'park', 'aNewOne'].map(gapOf)).toEqual([null, 'changed', null])

  files.noteRead('Car.xml', edited, JSON.stringify(methods('park')), { methods: ['park'] })
  expect(gapOf('park')).toBeNull()
})

test('what was read before others changed the file is outdated, also once it has been read again', () => {
  const files = createKnownFiles()
  const calls = ['old', 'new', 'new'].map((text) => {
    const call = { id: '1', name: 'metadata_read', arguments: '{}' }
    files.noteRead('Car.xml', text, '{}', {})
    files.noteResult(call)
    return call
  })
  // The results are numbered 0, 1 and 2. The second read finds another text and records change 1,
  // so only result 0 lies before it.
  expect(calls.map((call) => files.wasChangedAfter('Car.xml', call))).toEqual([true, false, false])
})
