import { textHash } from '@tarn-forge/common/text-hash'
import { expect, test } from 'vitest'
import { acceptDiskText, type DiskText, knownDiskText, mergeDiskText } from './disk-text'

const opened = knownDiskText('a\nb\nc', 1)

test.each<[string, string, string | undefined, Partial<DiskText>]>([
  ['has not changed', 'a\nb\nc', undefined, { savedVersion: 1 }],
  ['has changed in another line', 'a\nb\nC', 'A\nb\nC', { text: 'a\nb\nC' }],
  ['has changed in the same line', 'x\nb\nc', undefined, { text: 'a\nb\nc', hasConflict: true }],
])('merging unsaved text with a file that %s', (_what, text, merged, expected) => {
  const disk = { ...knownDiskText(expected.text ?? text, expected.savedVersion), ...expected }
  expect(mergeDiskText(opened, text, 'A\nb\nc')).toEqual({ disk, merged })
})

test('a change that the unsaved text has received is accepted only if it follows the known text', () => {
  const [hash, newHash] = [opened.hash, textHash('new')]
  const accept = (oldHash: string) => acceptDiskText(opened, { oldHash, newHash })
  expect(accept(hash)).toEqual({ ...opened, hash: newHash, text: undefined, savedVersion: undefined })
  expect(accept('other')).toEqual({ ...opened, savedVersion: undefined })
})
