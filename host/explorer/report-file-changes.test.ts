/*
 * Passes one set of changes at a time to a reporter rooted at `/ws` and compares the full, ordered
 * list of broadcasts.
 */
import { resolve } from 'node:path'
import { expect, test } from 'vitest'
import type { FolderChange } from './channels'
import { createFileChangeReporter, type FileChanges } from './report-file-changes'

const [docs, a, b, outside] = ['/ws/docs', '/ws/docs/a', '/ws/docs/b', '/aot/c'].map((path) => resolve(path))
const renamed = { from: a!, to: b! }

// Changes are merged by parent, so `a` and `b` yield one `docs` message. A removal isn't merged
// with a change: `outside` in both lists yields two.
test.each<[FileChanges | undefined, FolderChange[]]>([
  [undefined, [{ parent: '' }]],
  [{ changed: [] }, []],
  [{ changed: [a!, docs!, b!] }, [{ parent: 'docs' }, { parent: '' }]],
  [{ changed: [outside!], removed: [outside!] }, [{ parent: '' }, { parent: '' }]],
  [
    { removed: [a!, docs!] },
    [
      { parent: 'docs', removed: 'a' },
      { parent: '', removed: 'docs' },
    ],
  ],
  [{ renamed }, [{ parent: 'docs', renamed }]],
])('%j is broadcast by folder', (changes, expected) => {
  const broadcasts: FolderChange[] = []
  createFileChangeReporter(
    () => resolve('/ws'),
    (change) => broadcasts.push(change),
  )(changes)
  expect(broadcasts).toEqual(expected)
})
