/*
 * Checks that Undo, Redo and saves neither lose nor bring back the wrong changes when a file
 * changes under unsaved edits. A small model of a document keeps its versions and its file in
 * memory and passes each step through the functions of `disk-text`. The table runs strings of such
 * steps and compares the file after the last save.
 */
import { textHash } from '@tarn-forge/common/text-hash'
import { expect, test } from 'vitest'
import {
  acceptDiskText,
  followVersion,
  mergeDiskText,
  openedDiskText,
  presentBase,
  receiveDiskText,
  withDiskText,
} from './disk-text'

/**
 * With one word per line, changes of different words touch different lines.
 */
const lines = (words: string) => words.replaceAll(' ', '\n')

/** A document of one file. Each step changes `text` or `file`. */
function openDocument(opened: string) {
  /** The texts to which Undo and Redo can go, by alternative version. */
  const history = [{ version: 1, text: opened }]
  // `at` is the position in the history. `lastVersion` only grows, so a version dropped by typing
  // after an Undo is never used again.
  let [at, lastVersion] = [0, 1]
  let disk = openedDiskText(opened, 1)
  const present = () => history[at]!
  const document = {
    file: opened,
    text: () => present().text,
    type(text: string) {
      // Typing drops everything that could be redone.
      history.splice(++at, Infinity, { version: ++lastVersion, text })
      disk = followVersion(disk, lastVersion, false)
    },
    /** Brings back the text that an earlier page has left, and whose file has changed since. */
    restore(text: string) {
      // The state must receive the change before the text is typed, so that the new version is
      // recorded with it. With no base text to merge from, a save conflicts until the restored
      // text is undone.
      disk = receiveDiskText(disk, { hash: 'unknown', text: undefined })
      document.type(text)
    },
    step(by: number) {
      // After "a=A, pull d=D", version 2 is marked as merged, so one Undo goes from version 3 to
      // 1.
      do {
        if (!history[at + by]) return
        at += by
        disk = followVersion(disk, present().version, true)
      } while (disk.mergedVersions.includes(present().version))
    },
    refresh() {
      const { disk: next, merged } = mergeDiskText(disk, document.file, present().text, present().version)
      // Set before typing, because `type` passes this state on to `followVersion`.
      disk = next
      if (merged !== undefined) document.type(merged)
    },
    /** Returns false if the file has a change that can't be merged. */
    save(): boolean {
      // If a received change was undone, the expected hash is again the one from before it. The
      // comparison then fails, and the refresh adds the change again.
      disk = presentBase(disk)
      if (textHash(document.file) === disk.hash) {
        document.file = present().text
        disk = withDiskText(disk, document.file, present().version)
        return true
      }
      document.refresh()
      // Without a conflict, the refresh has made the known hash that of the file, so the second
      // attempt succeeds.
      return !disk.hasConflict && document.save()
    },
  }
  return document
}

// "a=A" types over a word, "pull d=D" changes one in the file, and "restore a=A" brings back an unsaved one.
test.each([
  ['a=A, pull d=D, save', 'A b c D'],
  ['a=A, pull d=D, undo, save', 'a b c D'],
  ['a=A, pull d=D, undo, redo, save', 'A b c D'],
  ['a=A, pull d=D, undo, refresh, redo, save', 'A b c D'],
  ['a=A, pull d=D, undo, b=B, save', 'a B c D'],
  ['a=A, pull d=D, undo, save, undo, save', 'a b c D'],
  ['a=A, pull d=D, save, undo, save', 'a b c D'],
  ['a=A, pull d=D, save, undo, redo, save', 'A b c D'],
  ['a=A, pull d=D, save, b=B, save, undo, undo, save', 'a b c D'],
  ['a=A, pull d=D, b=B, undo, undo, redo, redo, save', 'A B c D'],
  ['a=A, b=B, undo, pull d=D, undo, save', 'a b c D'],
  ['a=A, pull d=D, D=x, save, undo, undo, save', 'conflict'],
  ['a=A, pull d=D, D=x, save, undo, undo, redo, save', 'A b c D'],
  ['a=A, pull a=x, save', 'conflict'],
  ['a=A, pull a=x, pull x=a, save', 'A b c d'],
  ['restore a=A, save', 'conflict'],
  ['restore a=A, save, undo, b=B, save', 'a B c d'],
])('after %s, the file has %s', (steps, expected) => {
  const document = openDocument(lines('a b c d'))
  const results = steps.split(', ').map((step) => {
    if (step === 'undo') return document.step(-1)
    if (step === 'redo') return document.step(1)
    if (step === 'save') return document.save()
    // "pull d=D" gives "pull", "d" and "D"; "a=A" leaves `how` undefined and is typed.
    const [, how, from = '', to = ''] = /^(?:(pull|restore) )?(.)=(.)/.exec(step) ?? []
    if (how === 'pull') document.file = document.file.replace(from, to)
    if (how === 'pull' || step === 'refresh') return document.refresh()
    return document[how === 'restore' ? 'restore' : 'type'](document.text().replace(from, to))
  })
  // Each row ends with a save, whose result tells whether to compare the file or expect a
  // conflict.
  expect(results.at(-1) ? document.file : 'conflict').toBe(lines(expected))
})

test('a change that the unsaved text has received is accepted only if it follows the known text', () => {
  const opened = openedDiskText('old', 1)
  const [oldHash, newHash] = [opened.hash, textHash('new')]
  const hashAfter = (change: { oldHash: string; newHash: string }) => acceptDiskText(opened, change).hash
  expect(hashAfter({ oldHash, newHash })).toBe(newHash)
  // The known hash stays that of "old", so a save would still notice the other change.
  expect(hashAfter({ oldHash: 'other', newHash })).toBe(oldHash)
})
